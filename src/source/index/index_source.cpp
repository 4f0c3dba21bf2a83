#include "source/index/index_source.h"

#include <utility>

#include "source/media_description.h"

namespace tessel {

ResultCode IIndexSource::Open(const char* path, const MediaHeaderBytes& header) {
  if (!file_.Open(path)) return TQ_ERR_END_OF_DATA;
  header_bytes_ = header;
  ReadMediaHeader(header_bytes_, &header_);
  info_ = DescribeHeader(header_);
  return Describe();
}

bool IIndexSource::Scan(std::function<void()> on_revised) {
  on_revised_ = std::move(on_revised);
  if (!Stopped()) ListKeyFrames();
  file_ = {};  // what was listed stays, the buffer need not
  return !Stopped();
}

void IIndexSource::Add(const KeyFrameEntry& key_frame) {
  constexpr size_t kMost = 1u << 20;  // 12 days of a key frame a second
  if (key_frames_.size() == kMost) {
    // Where every picture is a key frame, every other one is enough. Forged files must not fill the memory.
    for (size_t i = 0; i < kMost / 2; ++i) key_frames_[i] = key_frames_[2 * i];
    key_frames_.resize(kMost / 2);
  }
  const bool backwards = !key_frames_.empty() && (key_frame.frame_number < key_frames_.back().frame_number ||
                                                  key_frame.time_ms < key_frames_.back().time_ms);
  key_frames_.push_back(key_frame);
  if (backwards && on_revised_) on_revised_();
}

}  // namespace tessel
