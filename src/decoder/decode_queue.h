// Units on their way through a codec: those that wait, and those that the codec has.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "core/media/frame_info.h"
#include "core/os/bell.h"
#include "decoder/picture_cache.h"
#include "decoder/video_library.h"

namespace tessel {

// A copy of a unit: it may have to wait, or to be decoded again by another instance of the codec.
struct VideoUnit {
  std::vector<uint8_t> bytes;  // without the video frame header
  ParsedFrameInfo info;
  VideoStream stream;        // as its key frame says
  bool closed = false;       // key frames: nothing behind refers to what came before
  bool after_gap = false;    // key frames: units before it are missing
  bool tells_order = false;  // the first after a key frame: a B picture behind it would be shown before it

  bool IsKey() const { return info.frame_type == kFrameI; }
};

// The codec's threads only finish their jobs and ring the bell; everything here belongs to one caller at a time.
class DecodeQueue {
 public:
  DecodeQueue(const VideoLibrary& library, Bell& bell) : library_(library), bell_(bell) {}

  // True after a loss, until a key frame has been pushed: other units are of no use.
  bool NeedsKey() const { return needs_key_; }
  void LoseTrack() { needs_key_ = true; }

  void Push(VideoUnit unit);
  // Gives the next unit to the codec; false when none waits or the codec has no room. A key frame that needs another
  // instance of the codec waits until the pictures before it have been taken.
  bool Submit(const CodecSettings& settings);
  // The next picture in decoding order, when it is finished. After a damaged one the codec starts anew at the next key
  // frame.
  bool Take(Picture* picture);
  void Recycle(PictureMemory memory) { pool_.Give(std::move(memory)); }
  void Flush();  // waits until the codec has finished what it has

  bool IsFull() const { return !waiting_.empty() || (codec_ && jobs_.size() > codec_->threads()); }
  bool IsEmpty() const { return waiting_.empty() && jobs_.empty(); }
  // Whether pictures were lost since the last call.
  bool TakeFailure() { return std::exchange(failed_, false); }

  void Reset();         // forgets the units
  void ReleaseCodec();  // and the codec with its memory

 private:
  static constexpr uint32_t kMostPictures = 3;  // in one unit

  struct Job : CodecJob {
    VideoUnit unit;
    std::vector<uint8_t> bytes;  // the codec's own copy: some change their input
    PictureMemory pictures[kMostPictures];
    uint32_t taken = 0;
    uint32_t sequence = 0;
    bool undecodable = false;  // the codec needs to see it, but what comes is no picture
    bool given = false;        // to the codec
  };

  bool Enter(const VideoUnit& key);
  bool Suits(const VideoStream& stream) const;
  bool Prepare(Job* job);
  void Restart();
  void DropToKey();
  void PopJob();
  void Describe(const Job& job, Picture* picture) const;
  void Pack(const Job& job, PictureMemory* memory);

  const VideoLibrary& library_;
  Bell& bell_;

  std::deque<VideoUnit> waiting_;
  std::deque<Job> jobs_;  // in decoding order; the last one may still have to be given
  bool needs_key_ = true;
  bool failed_ = false;
  bool b_pictures_seen_ = false;
  bool order_seen_ = false;  // of the first pictures

  // Where the unit given last stands in the stream.
  uint32_t sequence_ = 0;
  uint32_t last_key_ms_ = 0;
  std::optional<uint32_t> undecodable_before_ms_;  // pictures shown earlier refer to missing ones

  VideoStream made_for_;
  PicturePool pool_;                   // for pictures as the codec writes them
  std::unique_ptr<VideoCodec> codec_;  // last: its threads write into the jobs
};

}  // namespace tessel
