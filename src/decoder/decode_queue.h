// Units on their way through a codec: those that wait, and those that the codec has. A unit that finds no free job, or
// needs a new instance of the codec, waits as a copy until the pictures before it have left. After a failure a new
// instance takes the units from the next key frame on; a codec without threads loses only the unit and keeps its
// tables.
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

// A unit with bytes of its own: it may have to wait, or to be decoded again by another instance of the codec. In the
// queue `stream` is that of its key frame, and `lone_field` tells that the other field never came.
struct VideoUnit : UnitSummary {
  std::shared_ptr<const std::vector<uint8_t>> bytes;  // The unit as the library takes it, shared by copies of this.
  ParsedFrameInfo info;
  bool after_gap = false;  // Only for key frames: units before it are missing.
  bool for_seek = false;   // A seek or step brings the unit, and waits for a picture.
  size_t content = 0;      // Only for key frames: see SeekTrail::ContentOf.
  bool layered = false;    // Its stream has layers, see PictureLayer.
  bool unseen = false;     // The picture is decoded only because others refer to it.
  bool left_out = false;   // The unit is not decoded, but its picture keeps its number.

  bool IsKey() const { return info.frame_type == kFrameI; }
  // Pictures are missing to which this one may refer.
  bool IsCutOff() const { return info.after_gap && !IsKey() && !has_references; }
  size_t Size() const { return bytes ? bytes->size() : 0; }
};

// The codec's threads only finish their jobs and ring the bell; everything here belongs to one caller at a time.
class DecodeQueue {
 public:
  static constexpr uint32_t kMostPictures = 3;  // So many pictures may be in one unit.

  DecodeQueue(VideoLibrary& library, Bell& bell) : library_(library), bell_(bell) {}

  // True after a loss, until a key frame has been pushed: other units are of no use.
  bool NeedsKey() const { return needs_key_; }
  void LoseTrack() { needs_key_ = true, holds_key_ = false, cut_off_ = true; }
  // The last key frame that came is in the codec or on its way there. A reset need not cost that.
  bool HoldsKey() const { return holds_key_; }

  void Push(VideoUnit unit);
  // Called in place of Push for a unit that is not decoded. `missed`: other pictures refer to it. If its picture would
  // have been shown before one that was pushed, its number still passes through the cache.
  void LeaveOut(VideoUnit unit, bool missed);
  // No unit comes any more whose picture would be shown before one that was pushed.
  bool IsCutOff() const { return cut_off_; }
  // A seek wants only the last pictures before its place, and which those are is known when it arrives there. Until
  // then the last `wanted` units wait. Those before them are decoded only if others refer to them.
  void HoldBackLast(size_t wanted) { wanted_ = wanted; }
  void LetHeldBackGo();
  // The pictures that the player drops for a seek leave their memory to those that it brings. Until it knows how many
  // those are, all is kept.
  void KeepMemory(bool for_seek) { coded_pool_.KeepSpare(for_seek ? SIZE_MAX : 0); }
  // Gives the next unit to the codec; false when none waits or the codec has no room. A key frame that needs another
  // instance of the codec waits until the pictures before it have been taken.
  bool DecodeVideoFrame(const CodecSettings& settings);
  // Moves the next picture in decoding order into the cache, when it is finished. After a loss the units up to the next
  // key frame may be dropped.
  enum class Taken { kNothing, kPicture, kLoss };
  Taken Take(CPictureCache* cache);
  void Flush();  // Waits until the codec has finished all its units.
  // True: no unit that is here can go on before the codec has finished one.
  bool WaitsForCodec() const { return (!waiting_.empty() && !IsHeldBack()) || HasOffered(); }

  bool IsFull() const { return !waiting_.empty() || IsCodecFull(); }
  bool IsEmpty() const { return waiting_.empty() && jobs_.empty(); }
  // A hardware decoder has turned a unit away, which has to be offered again.
  bool IsBusy() const { return library_.traits.lends_surfaces && HasOffered(); }
  bool IsForSeek() const { return for_seek_; }
  WaitingUnits GetWaitingUnits() const;

  void Reset();    // Forgets all units.
  void Release();  // Forgets all units, and frees the codec with its memory.

 private:
  struct Job : CodecJob {
    VideoUnit unit;
    bool begins = false;         // The codec has not had the unit before it, but others or none, as after a gap.
    std::vector<uint8_t> bytes;  // A copy for the codec, since some codecs change their input.
    PictureMemory pictures[kMostPictures];
    bool given = false;  // The codec has taken the job.
    uint32_t taken = 0;  // How many of its pictures were taken.

    // The pictures that lead this key frame refer to missing ones.
    bool LosesLeading() const { return begins && !unit.closed; }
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
  std::deque<Job> jobs_;  // In decoding order. The codec may not have taken the last one yet.
  size_t wanted_ = 0;     // 0: no seek is on its way.
  bool needs_key_ = true;
  bool holds_key_ = false;
  bool cut_off_ = true;
  uint32_t latest_ms_ = 0;  // the stamp of the picture that is shown last of those that were pushed

  // These belong to the unit that was started last, in libraries that leave the display order to us.
  uint32_t anchors_ = 0;          // The number of I and P pictures up to that unit.
  bool behind_open_key_ = false;  // only B pictures have followed a key frame whose forerunner is missing

  // Where the picture that was taken last stands in the stream.
  uint32_t sequence_ = 0;
  int32_t key_order_ = 0;
  bool leading_lost_ = false;  // The last key frame has lost the pictures that lead it.

  VideoStream made_for_;
  bool for_seek_ = false;              // The codec was made for a seek, and has threads for it.
  bool is_new_ = false;                // The codec has not had a unit yet.
  PicturePool coded_pool_;             // Memory for pictures as the codec writes them.
  PicturePool packed_pool_;            // Memory for pictures that cannot be packed in their place.
  std::unique_ptr<VideoCodec> codec_;  // Declared last, so that it ends first: its threads write into the jobs.
};

}  // namespace tessel
