// Units on their way through a codec: those that wait, and those that the codec has.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <utility>
#include <vector>

#include "base/media/decoder.h"
#include "base/media/frame_info.h"
#include "base/media/picture_pool.h"
#include "base/os/bell.h"
#include "decoder/libraries/video_library.h"
#include "decoder/picture_cache.h"

namespace tessel {

// A copy of a unit: it may have to wait, or to be decoded again by another instance of the codec.
struct VideoUnit {
  std::vector<uint8_t> bytes;  // as the library takes them
  ParsedFrameInfo info;
  VideoStream stream;                                      // as its key frame says
  bool closed = false;                                     // key frames: no later picture refers to what came before
  bool after_gap = false;                                  // key frames: units before it are missing
  bool cut_off = false;                                    // others: so are some that it may refer to
  bool for_seek = false;                                   // somebody waits for a picture
  size_t content = 0;                                      // of key frames: SeekTrail::ContentOf
  bool layered = false;                                    // its stream is: see PictureLayer
  bool b_picture = false;                                  // as the library's summary says
  bool unreferenced = false;                               // likewise
  bool shows_leading = false;                              // likewise
  bool unseen = false;                                     // the picture is not wanted
  bool left_out = false;                                   // the picture is not even decoded, but has its number
  UnitSummary::LoneField lone_field = UnitSummary::kNone;  // in the queue: its partner never came
  uint32_t temporal_reference = 0;

  bool IsKey() const { return info.frame_type == kFrameI; }
};

// The codec's threads only finish their jobs and ring the bell; everything here belongs to one caller at a time.
class DecodeQueue {
 public:
  static constexpr uint32_t kMostPictures = 3;  // in one unit

  DecodeQueue(VideoLibrary& library, Bell& bell) : library_(library), bell_(bell) {}

  // True after a loss, until a key frame has been pushed: other units are of no use.
  bool NeedsKey() const { return needs_key_; }
  void LoseTrack() { needs_key_ = true, holds_key_ = false, cut_off_ = true; }
  // The codec has, or will have, the last key frame that came. A reset need not cost that.
  bool HoldsKey() const { return holds_key_; }

  void Push(VideoUnit unit);
  // In place of Push, of a unit that the codec does not get. `missed`: others refer to it. Where its picture would have
  // been shown before one that was pushed, its number must still pass through the cache.
  void LeaveOut(VideoUnit unit, bool missed);
  // No unit comes any more whose picture would be shown before one that was pushed.
  bool IsCutOff() const { return cut_off_; }
  // A seek wants only the last pictures before its place, and which those are is known when it arrives there. Until
  // then so many units wait, and those before them are decoded only for others that refer to them.
  void Approach(size_t wanted) { wanted_ = wanted; }
  void Arrive();
  // Gives the next unit to the codec; false when none waits or the codec has no room. A key frame that needs another
  // instance of the codec waits until the pictures before it have been taken.
  bool DecodeVideoFrame(const CodecSettings& settings);
  // Moves the next picture in decoding order into the cache, when it is finished. After a loss the units up to the next
  // key frame may be dropped.
  enum class Taken { kNothing, kPicture, kLoss };
  Taken Take(CPictureCache* cache);
  void Flush();  // waits until the codec has finished what it has
  // Whether the units that are here cannot go on before the codec has finished others.
  bool WaitsForCodec() const { return (!waiting_.empty() && !IsHeldBack()) || HasOffered(); }

  bool IsFull() const { return !waiting_.empty() || IsCodecFull(); }
  bool IsEmpty() const { return waiting_.empty() && jobs_.empty(); }
  // A hardware decoder has turned a unit away, which has to be offered again.
  bool IsBusy() const { return library_.traits.lends_surfaces && HasOffered(); }
  bool IsForSeek() const { return for_seek_; }  // the codec
  WaitingUnits GetWaitingUnits() const;

  void Reset();    // forgets the units
  void Release();  // and the codec with its memory

 private:
  // How the codec comes to a unit.
  enum class Entry : uint8_t {
    kGoesOn,     // from the unit before
    kClosedKey,  // after a gap or with a new instance, and nothing is missed
    kOpenKey,    // the same, but the pictures that lead the key frame lack their references
  };
  struct Job : CodecJob {
    VideoUnit unit;
    Entry entry = Entry::kGoesOn;
    int32_t order_by_type = 0;
    std::vector<uint8_t> bytes;  // the codec's own copy: some change their input
    PictureMemory pictures[kMostPictures];
    bool first = false;  // of its instance
    bool given = false;  // to the codec
    uint32_t taken = 0;  // of its pictures
  };

  // One job more than threads, so that a thread never waits for the pump. Many threads finish several while a seek is
  // waking up.
  bool IsCodecFull() const {
    constexpr uint32_t kReadyForSeek = 4;
    return jobs_.size() > (codec_ ? codec_->threads() + (for_seek_ ? kReadyForSeek : 0) : 0);
  }
  bool HasOffered() const { return !jobs_.empty() && !jobs_.back().given; }
  size_t HeldBack() const;
  bool IsHeldBack() const;
  bool StartJob();
  bool Suits(const VideoUnit& key) const;
  bool Prepare(Job* job);
  void PassOver();
  void Restart();
  void SkipToKey();
  bool Place(const Job& job, Picture* picture);
  PictureMemory CropPictures(Job* job);

  VideoLibrary& library_;
  Bell& bell_;

  std::deque<VideoUnit> waiting_;
  std::deque<Job> jobs_;  // in decoding order; the last one may still have to be given
  size_t wanted_ = 0;     // none: it is not on its way
  bool needs_key_ = true;
  bool holds_key_ = false;
  bool cut_off_ = true;
  uint32_t latest_ms_ = 0;  // the stamp of the picture that is shown last of those that were pushed

  // For libraries that leave the display order to us, of the unit started last.
  uint32_t anchors_ = 0;          // I and P pictures up to it
  bool behind_open_key_ = false;  // only B pictures have followed a key frame whose forerunner is missing

  // Where the picture taken last stands in the stream.
  uint32_t sequence_ = 0;
  int32_t key_order_ = 0;
  bool leading_lost_ = false;  // pictures shown before that key frame refer to missing ones

  VideoStream made_for_;
  bool for_seek_ = false;              // likewise
  PicturePool coded_pool_;             // for pictures as the codec writes them
  PicturePool packed_pool_;            // for those that cannot be packed in place
  std::unique_ptr<VideoCodec> codec_;  // last: its threads write into the jobs
};

}  // namespace tessel
