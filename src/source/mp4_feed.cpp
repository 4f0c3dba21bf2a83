#include <utility>

#include "source/file_feed.h"

namespace tessel {

ResultCode Mp4Feed::HandOnFrame(uint32_t number) {
  path_known_ = true;
  SourceChunk chunk{.frame_number = number};
  return owner_.Deliver(kPinVideo, reinterpret_cast<const uint8_t*>(path_.data()), static_cast<uint32_t>(path_.size()),
                        &chunk);
}

ResultCode Mp4Feed::Step() { return HandOnFrame(std::exchange(jump_to_, 0)); }

ResultCode Mp4Feed::Fetch(SourceFetchRequest* request) {
  if (!path_known_) HandOnFrame(0);  // the splitter will read the frames that are asked for
  StoreLe32(fetched_.data(), std::exchange(jump_to_, 0));
  request->data = fetched_.data();
  request->length = static_cast<uint32_t>(fetched_.size());
  return TQ_OK;
}

ResultCode Mp4Feed::MoveTo(const KeyFrameEntry& key_frame) {
  jump_to_ = static_cast<uint32_t>(key_frame.frame_number);
  return TQ_OK;
}

ResultCode Mp4Feed::MoveTo(float ratio) {
  if (ratio > 0) return TQ_ERR_NOT_SUPPORTED;  // bytes say nothing about frames here
  jump_to_ = 1;
  return TQ_OK;
}

void Mp4Feed::TurnRound(SharedKeyFrames key_frames, size_t groups, uint32_t place) {
  key_frames_ = std::move(key_frames);
  groups_left_ = groups;
  group_start_ = place;
  next_frame_ = end_frame_ = 0;
}

ResultCode Mp4Feed::StepBackwards() {
  while (next_frame_ >= end_frame_) {
    if (groups_left_ == 0) return TQ_ERR_END_OF_DATA;
    end_frame_ = group_start_;
    group_start_ = next_frame_ = static_cast<uint32_t>((*key_frames_)[--groups_left_].frame_number);
  }
  const ResultCode result = HandOnFrame(next_frame_++);
  return result == TQ_ERR_END_OF_DATA ? TQ_ERR_DECODE : result;  // a frame that is not there; those before it may be
}

}  // namespace tessel
