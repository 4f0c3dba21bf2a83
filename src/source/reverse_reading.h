// Reads a file backwards, one segment at a time. The segments are read from the last to the first, but each of them
// forwards.
#pragma once

#include "source/file_feed.h"

namespace tessel {

class ReverseReading {
 public:
  ReverseReading() = default;
  // Reads the segments of the first `count` key frames.
  ReverseReading(SharedKeyFrames key_frames, size_t count) : key_frames_(std::move(key_frames)), left_(count) {}

  ResultCode Step(FileFeed& feed);  // see ISource::ReadDataReverse
  const ReverseSegment& Segment() const { return segment_; }

 private:
  SharedKeyFrames key_frames_;
  size_t left_ = 0;  // how many segments have not been read yet
  ReverseSegment segment_{.done = true};
};

}  // namespace tessel
