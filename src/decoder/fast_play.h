// Decides which pictures are left out: all but key frames when play is too fast for all of them, or when the
// application wants no others. Keeps what slower play needs to go on in the middle of them. The decoder tells it of
// every frame that comes, and of every one that it has queued for the codec.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <optional>

#include "base/media/settings.h"
#include "decoder/decode_queue.h"
#include "decoder/passed_units.h"

namespace tessel {

class FastPlay {
 public:
  // Of the pictures of one decoder, whose settings are those of its channel.
  FastPlay(const SharedSettings& settings, uint32_t channel) : settings_(settings), channel_(channel) {}

  void OnFrame(const VideoUnit& unit);  // in the order of the stream
  // True: the frame is the first one after a key frame, in both orders, and is left out. It is moved here until Decide
  // returns it.
  bool Postpones(VideoUnit* unit);
  // The postponed frame, for the decoder to queue or to drop like any other: as soon as another frame comes, or when
  // play has become slower and all frames are decoded again.
  std::optional<VideoUnit> Decide(bool another_comes);
  // Whether this one is left out, by the speed and the settings of now.
  bool LeavesOut(const VideoUnit& unit) const;
  // Also notes in the frame for which speed others around it are left out, and how long the stream went on since the
  // last queued frame.
  void OnQueued(VideoUnit* unit);

  // A frame waits for Decide.
  bool IsUndecided() const { return undecided_.has_value(); }
  // Frames were left out that would be decoded now.
  bool HasGap() const { return thinned_ && !Thins(*thinned_, false); }
  // How many frames were left out so far. Any thread may ask.
  uint32_t GetLeftOut() const { return left_out_; }
  // How long the stream went on after the last queued frame, with frames that were left out.
  uint32_t GetLeftOutMs() const { return keys_only_ && units_ms_ > 0 ? static_cast<uint32_t>(units_ms_) : 0; }

  // All frames from the key frame on that the picture with this stamp was decoded from, also those that were left out.
  // They are then no gap any more. Empty: they are no longer here.
  std::deque<VideoUnit> TakeFrom(uint32_t stamp_ms);
  void Reset();  // the frames that follow have nothing to do with those before

 private:
  bool Thins(const PictureInfo& picture, bool for_seek) const;
  uint32_t Flags() const { return settings_.Get(&PlayerSettings::decode_flags)[channel_]; }

  const SharedSettings& settings_;
  const uint32_t channel_;
  std::atomic<uint32_t> left_out_{0};

  std::optional<PictureInfo> thinned_;  // the frame that came last, if it came while frames were left out
  bool keys_only_ = false;              // that frame did, and its stream has no layers
  std::optional<uint32_t> key_ms_;      // the stamp of the key frame that no frame was queued or postponed after
  std::optional<VideoUnit> undecided_;  // the postponed frame
  PassedUnits passed_;                  // while only key frames are decoded
  uint32_t last_stamp_ms_ = 0;          // of the frame that came last
  int64_t units_ms_ = 0;                // from the frame that was queued last to the one that came last
};

}  // namespace tessel
