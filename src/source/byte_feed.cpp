#include <algorithm>
#include <utility>

#include "source/file_feed.h"
#include "source/own_groups.h"

namespace tessel {

ByteFeed::ByteFeed(IStageOwner& owner, FileHandle file, std::shared_ptr<CStreamBuffer> buffer,
                   const MediaHeaderBytes& header, const _TQ_MEDIA_INFO_& info, std::vector<uint8_t> tables)
    : owner_(owner),
      file_(std::move(file)),
      buffer_(std::move(buffer)),
      usual_capacity_(buffer_->GetCapacity()),
      header_(header),
      tables_(std::move(tables)),
      format_(info.system_format),
      data_start_(info.data_start) {
  buffer_->SetLengthPrefix(false);
  Seek(data_start_);
}

uint64_t ByteFeed::FileSize() const {
  return static_cast<uint64_t>(std::max<int64_t>(0, SYS_GetFileSize(file_.get())));
}

ResultCode ByteFeed::Seek(uint64_t offset) {
  if (SYS_SeekFile(file_.get(), static_cast<int64_t>(offset), kSeekStart) != static_cast<int64_t>(offset)) {
    return TQ_ERR_END_OF_DATA;
  }
  position_ = offset;
  return TQ_OK;
}

// --- forwards

ResultCode ByteFeed::Step() {
  const PumpStep step = HandOnWindow();
  return step.result == TQ_ERR_NEED_DATA ? ReadMore(step.taken) : step.result;
}

PumpStep ByteFeed::HandOnWindow() {
  DeliverHeader();
  const PumpStep step = HandOn(owner_, *buffer_, jump_);
  if (step.taken + step.left > 0) jump_ = {};
  const uint64_t size = FileSize();
  progress_ =
      size == 0 ? 0.0f : static_cast<float>(static_cast<double>(position_ - step.left) / static_cast<double>(size));
  return step;
}

// The splitter reads it once, before anything else.
void ByteFeed::DeliverHeader() {
  if (std::exchange(header_delivered_, true)) return;
  SourceChunk chunk;
  owner_.Deliver(kPinVideo, header_.data(), kMediaHeaderSize, &chunk);
  if (!tables_.empty()) owner_.Deliver(kPinVideo, tables_.data(), static_cast<uint32_t>(tables_.size()), &chunk);
}

// The splitter took `taken` bytes and can make nothing of those that are left. TQ_OK: it should look again.
ResultCode ByteFeed::ReadMore(uint32_t taken) {
  constexpr uint32_t kLargestBuffer = 32u << 20;
  const uint32_t capacity = buffer_->GetCapacity();
  if (capacity > usual_capacity_ && buffer_->GetUnread() < usual_capacity_) buffer_->Resize(usual_capacity_);
  std::span<uint8_t> room = buffer_->GetWriteWindow();
  if (room.empty()) {
    // One unit fills the buffer: it is very large, or its length is damaged.
    if (capacity > kLargestBuffer / 2 || buffer_->Resize(2 * capacity) != TQ_OK) {
      buffer_->SkipDamage();
      return TQ_OK;
    }
    room = buffer_->GetWriteWindow();
  }

  if (reference_left_ > 0) room = room.first(std::min<size_t>(room.size(), reference_left_));
  const uint32_t read = SYS_ReadFile(file_.get(), static_cast<uint32_t>(room.size()), room.data());
  buffer_->CommitWrite(read);
  position_ += read;
  if (reference_left_ > 0) {
    reference_left_ = read > 0 ? reference_left_ - read : 0;
    return reference_left_ > 0 ? TQ_OK : Seek(resume_at_);
  }
  if (read > 0 || taken > 0) return TQ_OK;

  // Nothing more comes. Whole groups may still lie behind one whose length is damaged.
  if (format_ != kFormatOwn || buffer_->GetUnread() <= ZorGroupHeader::kSize) return TQ_ERR_END_OF_DATA;
  buffer_->SkipDamage();
  return TQ_OK;
}

ResultCode ByteFeed::Fetch(SourceFetchRequest* request) {
  DeliverHeader();
  buffer_->Consume(request->skip);
  const ResultCode result = ReadMore(request->skip);
  const CStreamBuffer::Window window = buffer_->GetReadWindow();
  request->data = window.data;
  request->length = window.length;
  return result;
}

// --- places

void ByteFeed::Reset() {
  buffer_->Clear();
  group_left_ = 0;
}

ResultCode ByteFeed::MoveTo(float ratio) {
  Reset();
  reference_left_ = 0;
  const double place = static_cast<double>(FileSize()) * static_cast<double>(std::clamp(ratio, 0.0f, 1.0f));
  return Seek(std::max(data_start_, static_cast<uint64_t>(place)));
}

ResultCode ByteFeed::MoveTo(const KeyFrameEntry& key_frame) {
  Reset();
  reference_left_ = key_frame.reference_distance <= key_frame.offset ? key_frame.reference_size : 0;
  resume_at_ = key_frame.offset;
  return Seek(reference_left_ > 0 ? key_frame.offset - key_frame.reference_distance : key_frame.offset);
}

// --- backwards

void ByteFeed::TurnRound(SharedKeyFrames key_frames, size_t groups, uint32_t /*place*/) {
  key_frames_ = std::move(key_frames);
  groups_left_ = groups;
  group_left_ = 0;
}

ResultCode ByteFeed::StepBackwards() {
  if (group_left_ == 0) {
    if (groups_left_ == 0) return TQ_ERR_END_OF_DATA;
    const KeyFrameEntry& group = (*key_frames_)[--groups_left_];
    if (const ResultCode result = MoveTo(group); result != TQ_OK) return result;
    const KeyFrameEntry& first = key_frames_->front();
    jump_.frame_number = group.frame_number - first.frame_number + 1;
    jump_.stamp_ms = group.time_ms - first.time_ms;
    const bool last = groups_left_ + 1 == key_frames_->size();
    const uint64_t end = last ? FileSize() : (*key_frames_)[groups_left_ + 1].offset;
    group_left_ = reference_left_ + std::max(end, group.offset + 1) - group.offset;
  }
  const PumpStep step = HandOnWindow();
  group_left_ -= std::min<uint64_t>(group_left_, step.taken);
  if (step.result != TQ_ERR_NEED_DATA) return step.result;
  if (group_left_ > 0 && ReadMore(step.taken) != TQ_OK) group_left_ = 0;  // the file ends inside its last group
  return TQ_OK;
}

}  // namespace tessel
