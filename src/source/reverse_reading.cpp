#include "source/reverse_reading.h"

namespace tessel {

ResultCode ReverseReading::Step(FileFeed& feed) {
  const KeyFrameEntry* const next = left_ < key_frames_->size() ? &(*key_frames_)[left_] : nullptr;
  while (segment_.done) {
    if (left_ == 0) return TQ_ERR_END_OF_DATA;
    const KeyFrameEntry key_frame = feed.Complete(*key_frames_, --left_);
    if (feed.BeginSegment(key_frame, next) != TQ_OK) continue;  // tries the previous key frame
    segment_ = {.first_ms = key_frame.time_ms};
    if (next && next->time_ms > key_frame.time_ms) segment_.end_ms = next->time_ms;
  }
  const ResultCode result = feed.ReadSegment();
  segment_.done = result == TQ_ERR_END_OF_DATA;
  return segment_.done ? TQ_OK : result;
}

}  // namespace tessel
