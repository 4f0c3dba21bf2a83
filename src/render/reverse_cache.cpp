#include "render/reverse_cache.h"

#include <utility>

namespace tessel {
namespace {

// Small pictures get room for long groups, large ones would take too much memory.
uint32_t NodeCount(uint64_t picture_bytes) {
  return picture_bytes < 152'065 ? 400 : picture_bytes < 1'843'200 ? 100 : 25;
}

}  // namespace

bool ReverseCache::Accept(DecodedFrameRecord* record) {
  if ((record->stream_flags & kFlagLayered) == 0) return true;
  const uint32_t kind = record->picture_kind;
  if (kind == 1 || !key_seen_) {
    key_seen_ = key_seen_ || kind == 1;
    group_begun_ = false;
    return false;
  }
  // The same picture comes again when there was no room for it.
  if (kind == 2 && (!group_begun_ || record->frame_number == group_frame_number_)) {
    record->key_frame = true;
    group_frame_number_ = record->frame_number;
  }
  group_begun_ = true;
  return true;
}

ResultCode ReverseCache::GetWriteNode(const DecodedFrameRecord& record, CDataQueue& display, FrameNode** node) {
  const bool other_size = record.width != width_ || record.height != height_;
  if (queue_ && (record.key_frame || other_size)) {
    queue_->Reverse();
    thinning_ = 0;
  }
  if (queue_) MoveTo(display);
  if (queue_ && other_size) {
    if (queue_->GetReadNode()) return TQ_ERR_NO_ROOM;
    queue_.reset();  // its length depends on the size
  }
  if (!queue_) {
    queue_ = std::make_unique<CDataQueue>(NodeCount(PictureBytes(record.width, record.height)), CDataQueue::kReversed);
    queue_->Reset();  // from the first picture on they gather
    width_ = record.width;
    height_ = record.height;
  }
  if (queue_->GetFreeCount() == 0) {
    if (queue_->GetReadNode()) return TQ_ERR_NO_ROOM;
    queue_->DropAlternate();
    ++thinning_;
  }
  if (record.frame_number % (uint64_t{1} << thinning_) != 0) return TQ_OK;
  *node = queue_->GetWriteNode();
  return *node ? TQ_OK : TQ_ERR_ALLOC;
}

void ReverseCache::Flush(CDataQueue& display) {
  if (!queue_) return;
  queue_->Reverse();
  thinning_ = 0;
  MoveTo(display);
}

void ReverseCache::MoveTo(CDataQueue& display) {
  while (FrameNode* const from = queue_->GetReadNode()) {
    FrameNode* const to = display.GetWriteNode();
    if (!to) return;
    std::swap(*from, *to);  // exchanges the memory, copies no picture
    display.CommitWriteNode();
    queue_->PopReadNode();
  }
}

}  // namespace tessel
