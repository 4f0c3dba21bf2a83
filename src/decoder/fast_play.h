// Decides which pictures are left out: all but key frames when play is too fast for all of them, or when the
// application wants no others. The decoder tells it of every frame that comes, and of every one that it has queued for
// the codec.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "base/media/settings.h"
#include "decoder/decode_queue.h"

namespace tessel {

class FastPlay {
 public:
  // Serves the decoder of one channel, and reads that channel's settings.
  FastPlay(const SharedSettings& settings, uint32_t channel) : settings_(settings), channel_(channel) {}

  void OnFrame(const VideoUnit& unit);  // Called for every frame, in the order of the stream.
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

  void Reset();  // The next frame does not follow the last one.

 private:
  bool Thins(const PictureInfo& picture, bool for_seek) const;
  uint32_t Flags() const { return settings_.Get(&PlayerSettings::decode_flags)[channel_]; }

  const SharedSettings& settings_;
  const uint32_t channel_;
  std::atomic<uint32_t> left_out_{0};

  std::optional<PictureInfo> thinned_;  // The last frame, if frames like it are being left out. Empty: none are.
  bool keys_only_ = false;              // All but key frames are being left out.
  std::optional<uint32_t> key_ms_;  // The stamp of the last key frame, until a frame after it is queued or postponed.
  std::optional<VideoUnit> undecided_;  // The postponed frame: slower play decodes it, another frame drops it.
  uint32_t last_stamp_ms_ = 0;          // The stamp of the last frame.
  int64_t units_ms_ = 0;                // The time from the last queued frame to the last frame.
};

}  // namespace tessel
