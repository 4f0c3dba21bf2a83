#include "render/picture_queue.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "render/private_merge.h"

namespace tessel {
namespace {

constexpr uint32_t kUsualNodes = 6;
constexpr uint32_t kPrivateNodes = 30;
constexpr uint32_t kLargestSide = 16384;

bool HoldsWholePicture(uint32_t size, const DecodedFrameRecord& record) {
  return record.width >= 2 && record.height >= 2 && record.width <= kLargestSide && record.height <= kLargestSide &&
         size >= PictureBytes(record.width, record.height);
}

FrameNode* FindNearest(CDataQueue& queue, uint32_t stamp_ms, uint32_t tolerance_ms) {
  FrameNode* found = nullptr;
  queue.FindNearestStamp(stamp_ms, tolerance_ms, &found);
  return found;
}

PrivateInfoRecord* InfoIn(FrameNode& waiting) { return reinterpret_cast<PrivateInfoRecord*>(waiting.data()); }

// The record that goes with a picture. Sections that are not there are zero: not every application looks at the mask.
PrivateInfoRecord* MakeInfo(FrameNode& picture) {
  if (PrivateInfoRecord* const info = picture.PrivateInfo()) return info;
  PrivateInfoRecord* const info = picture.MakePrivateInfo();
  if (info) std::memset(info, 0, sizeof *info);
  return info;
}

}  // namespace

PictureQueue::PictureQueue() : display_(std::make_unique<CDataQueue>(kUsualNodes)) {}

ResultCode PictureQueue::SetNodeCount(uint32_t nodes) try {
  std::lock_guard lock(mutex_);
  if (!begun_) display_ = std::make_unique<CDataQueue>(nodes == 1 || nodes == 15 ? nodes : kUsualNodes);
  return TQ_OK;
} catch (const std::bad_alloc&) {
  return TQ_ERR_ALLOC;
}

uint32_t PictureQueue::GetNodeCount() {
  std::lock_guard lock(mutex_);
  return display_->GetCapacity();
}

void PictureQueue::GetCounts(uint32_t* used, uint32_t* free) {
  std::lock_guard lock(mutex_);
  *used = display_->GetUsedCount();
  *free = display_->GetFreeCount();
}

uint32_t PictureQueue::GetWaiting() {
  std::lock_guard lock(mutex_);
  const uint32_t gathered = reverse_ && reverse_->Queue() ? reverse_->Queue()->GetUsedCount() : 0;
  return display_->GetUsedCount() + gathered;
}

void PictureQueue::Reset() {
  std::lock_guard lock(mutex_);
  display_->Reset();
  if (private_) private_->Reset();
  if (reverse_ && reverse_->Queue()) reverse_->Queue()->Reset();
  deinterlacer_.has_previous = false;
}

void PictureQueue::ClearShown() {
  std::lock_guard lock(mutex_);
  display_->ClearHeldNode();
}

void PictureQueue::SetReverse(bool on) {
  std::lock_guard lock(mutex_);
  if (reverse_.has_value() == on) return;
  reverse_.reset();  // with its pictures and their memory
  if (on) reverse_.emplace();
}

bool PictureQueue::IsReverse() {
  std::lock_guard lock(mutex_);
  return reverse_.has_value();
}

ResultCode PictureQueue::Put(const uint8_t* data, uint32_t size, const DecodedFrameRecord& incoming) try {
  if (data ? !HoldsWholePicture(size, incoming) : size == 0) return TQ_ERR_PARAM;
  DecodedFrameRecord record = incoming;
  FrameNode* node = nullptr;
  if (const ResultCode result = GetWriteNode(&record, &node); result != TQ_OK || !node) return result;
  if (!Fill(*node, data, size, record)) return TQ_ERR_ALLOC;

  std::lock_guard lock(mutex_);
  AttachPrivateInfo(*node);
  CDataQueue& queue = reverse_ ? *reverse_->Queue() : *display_;
  queue.CommitWriteNode();
  return TQ_OK;
} catch (const std::bad_alloc&) {
  return TQ_ERR_ALLOC;
}

// TQ_OK without a node: the picture is left out.
ResultCode PictureQueue::GetWriteNode(DecodedFrameRecord* record, FrameNode** node) {
  std::lock_guard lock(mutex_);
  begun_ = true;
  frame_interval_ms_ = FrameIntervalMs(record->frame_rate);
  std::copy(additional_info_.begin(), additional_info_.end(), record->additional_info);
  if (reverse_) return reverse_->Accept(record) ? reverse_->GetWriteNode(*record, *display_, node) : TQ_OK;
  if (display_->GetFreeCount() == 0) return TQ_ERR_NO_ROOM;
  *node = display_->GetWriteNode();
  return *node ? TQ_OK : TQ_ERR_ALLOC;
}

bool PictureQueue::Fill(FrameNode& node, const uint8_t* data, uint32_t size, const DecodedFrameRecord& record) {
  if (!data) return node.SetFrame(nullptr, size, record);
  size = static_cast<uint32_t>(PictureBytes(record.width, record.height));  // a unit may hold more than one picture
  if ((record.post_flags & 1) != 0 && record.width >= 704 && record.height >= 480) {
    uint8_t* const room = node.Reserve(size);
    if (!room) return false;
    node.type = NodeType::kFrame;
    if (Deinterlace(data, room, record)) return node.SetRecord(record);
  }
  return node.SetFrame(data, size, record);
}

bool PictureQueue::Deinterlace(const uint8_t* source, uint8_t* target, const DecodedFrameRecord& record) {
  if (deinterlacer_.width != record.width || deinterlacer_.height != record.height) {
    if (DEINTERLACE_Create(record.width, record.height, &deinterlacer_) != TQ_OK) return false;
  }
  const FieldLayout layout = record.interleaved_fields ? FieldLayout::kInterleaved : FieldLayout::kSeparate;
  const DeinterlaceIo io = PackedDeinterlaceIo(source, target, record.width, record.height, layout);
  return DEINTERLACE_Process(&deinterlacer_, io) == TQ_OK;
}

ResultCode PictureQueue::PutFound(const uint8_t* data, uint32_t size, ByteSpan private_info,
                                  const DecodedFrameRecord& record) {
  if (!data || !HoldsWholePicture(size, record)) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  begun_ = true;
  if (display_->GetFreeCount() == 0) return TQ_ERR_NO_ROOM;
  FrameNode* const node = display_->GetWriteNode();
  if (!node || !Fill(*node, data, size, record) || !node->second.Assign(private_info)) return TQ_ERR_ALLOC;
  if (PrivateInfoRecord* const info = node->PrivateInfo()) info->mask &= ~kPassingSections;
  display_->CommitWriteNode();
  return TQ_OK;
}

// Gives the picture the record with the nearest stamp. Expects the lock.
void PictureQueue::AttachPrivateInfo(FrameNode& node) {
  node.second.Clear();
  if (!private_) return;
  FrameNode* const waiting = FindNearest(*private_, node.record.stamp_ms, frame_interval_ms_);
  if (!waiting) return;
  if (PrivateInfoRecord* const info = MakeInfo(node)) MergePrivateInfo(*InfoIn(*waiting), info);
  private_->PopReadNode();
}

// A picture that still waits to be shown. Expects the lock.
FrameNode* PictureQueue::FindPicture(uint32_t stamp_ms) {
  FrameNode* found = FindNearest(*display_, stamp_ms, frame_interval_ms_);
  if (!found && reverse_ && reverse_->Queue()) found = FindNearest(*reverse_->Queue(), stamp_ms, frame_interval_ms_);
  return found == head_ ? nullptr : found;
}

ResultCode PictureQueue::PutPrivateInfo(const PrivateInfoRecord& info, uint32_t stamp_ms) try {
  std::lock_guard lock(mutex_);
  if ((info.mask & kSectionAdditional) != 0) {
    std::copy(std::begin(info.additional), std::end(info.additional), additional_info_.begin());
  }
  if (!private_) private_ = std::make_unique<CDataQueue>(kPrivateNodes);
  if (FrameNode* const picture = FindPicture(stamp_ms)) {
    PrivateInfoRecord* const target = MakeInfo(*picture);
    if (!target) return TQ_ERR_ALLOC;
    MergePrivateInfo(info, target);
  }

  // An empty list of rules takes back the lists that still wait.
  if ((info.mask & kSectionRuleList) != 0 && info.rule_list.Count() == 0) {
    private_->ForEachNode([](FrameNode& waiting) {
      InfoIn(waiting)->rule_list.count_word = 0;
      InfoIn(waiting)->mask |= kSectionRuleList;
    });
  }
  FrameNode* waiting = nullptr;
  if (private_->FindByStamp(stamp_ms, &waiting) == TQ_OK) {
    MergePrivateInfo(info, InfoIn(*waiting));
    return TQ_OK;
  }
  if (private_->GetFreeCount() == 0) private_->PopReadNode();
  DecodedFrameRecord record;
  record.kind = kKindPrivate;
  record.stamp_ms = stamp_ms;
  FrameNode* const node = private_->GetWriteNode();
  if (!node || !node->Reserve(sizeof info) || !node->SetRecord(record)) return TQ_ERR_ALLOC;
  std::memset(node->data(), 0, sizeof info);
  MergePrivateInfo(info, InfoIn(*node));
  private_->CommitWriteNode();
  return TQ_OK;
} catch (const std::bad_alloc&) {
  return TQ_ERR_ALLOC;
}

void PictureQueue::PutWatermark(ByteSpan bytes, uint32_t stamp_ms) {
  std::lock_guard lock(mutex_);
  if (FrameNode* const picture = FindPicture(stamp_ms)) picture->SetWatermark(bytes);
}

ResultCode PictureQueue::Flush() {
  std::lock_guard lock(mutex_);
  if (!reverse_) return TQ_ERR_ORDER;
  reverse_->Flush(*display_);
  return TQ_OK;
}

FrameNode* PictureQueue::Head() {
  std::lock_guard lock(mutex_);
  FrameNode* const head = display_->GetReadNode();
  head_ = head;
  return head;
}

void PictureQueue::Pop() {
  std::lock_guard lock(mutex_);
  head_ = nullptr;
  display_->PopReadNode();
}

FrameNode* PictureQueue::Shown() {
  std::lock_guard lock(mutex_);
  return display_->GetHeldNode();
}

void PictureQueue::BlackenShown() {
  std::lock_guard lock(mutex_);
  FrameNode* const shown = display_->GetHeldNode();
  if (!shown) return;
  const size_t luma = size_t{shown->record.width} * shown->record.height;
  std::memset(shown->data(), 0, luma);
  std::memset(shown->data() + luma, 128, shown->size() - luma);
}

}  // namespace tessel
