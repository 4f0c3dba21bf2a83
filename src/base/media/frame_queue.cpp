#include "base/media/frame_queue.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

namespace tessel {

uint8_t* NodeBuffer::Resize(uint32_t size) {
  if (size > capacity_ || !bytes_) {
    size_ = capacity_ = 0;
    bytes_.reset();  // frees the old memory first, so that both never exist at once
    bytes_ = AllocAligned(size + kPictureSpill);
    if (!bytes_) return nullptr;
    capacity_ = size;
  }
  size_ = size;
  return bytes_.get();
}

bool NodeBuffer::Assign(ByteSpan bytes) {
  if (bytes.empty()) {
    Clear();
    return true;
  }
  uint8_t* room = Resize(static_cast<uint32_t>(bytes.size()));
  if (room) memcpy(room, bytes.data(), bytes.size());
  return room != nullptr;
}

bool FrameNode::SetFrame(const uint8_t* data, uint32_t size, const DecodedFrameRecord& frame_record) {
  record = frame_record;
  cover_ = nullptr;
  size_ = size;
  if (data && data != record.storage.get()) {
    const PictureMemory copy = PicturePool().Take(size);
    if (!copy) return false;
    memcpy(copy.get(), data, size);
    record.storage = copy;
  }
  return SetWatermark(frame_record.watermark);
}

void FrameNode::Replace(PictureMemory picture) {
  record.kind = kKindPicture;
  record.storage = std::move(picture);
  cover_ = nullptr;
  size_ = static_cast<uint32_t>(PictureBytes(record.width, record.height));
}

bool FrameNode::SetWatermark(ByteSpan watermark) {
  const bool good = watermark_.Assign(watermark);
  record.watermark = watermark_.Bytes();
  return good;
}

PrivateInfoRecord* FrameNode::PrivateInfo() {
  return attached.size() >= sizeof(PrivateInfoRecord) ? reinterpret_cast<PrivateInfoRecord*>(attached.data()) : nullptr;
}

PrivateInfoRecord* FrameNode::MakePrivateInfo() {
  if (PrivateInfoRecord* info = PrivateInfo()) return info;
  if (!attached.Resize(sizeof(PrivateInfoRecord))) return nullptr;
  memset(attached.data(), 0, attached.size());  // because not every application checks the mask
  return PrivateInfo();
}

void FrameNode::Clear() {
  cover_ = nullptr;
  size_ = 0;
  attached.Clear();
  watermark_.Clear();
  record.watermark = {};
  record.storage.reset();
}

CDataQueue::CDataQueue(uint32_t node_count, Order order)
    : ring_(node_count >= 1 && node_count <= 400 ? node_count : 9), order_(order) {}

FrameNode* CDataQueue::WriteNode() {
  if (used_ == ring_.size()) return nullptr;
  NodePointer& node = At(used_);
  if (!node) node.reset(new (std::nothrow) FrameNode);
  return node.get();
}

void CDataQueue::Commit() {
  ++used_;
  if (!gathering_) readable_ = used_;
}

template <class Fill>
ResultCode CDataQueue::Put(uint32_t size, Fill fill) {
  if (size == 0) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  if (used_ == ring_.size()) return TQ_ERR_NO_ROOM;
  FrameNode* node = WriteNode();
  if (!node || !fill(*node)) return TQ_ERR_ALLOC;
  Commit();
  return TQ_OK;
}

ResultCode CDataQueue::PutFrame(const uint8_t* data, uint32_t size, const DecodedFrameRecord& record,
                                ByteSpan attached) {
  return Put(size,
             [&](FrameNode& node) { return node.SetFrame(data, size, record) && node.attached.Assign(attached); });
}

ResultCode CDataQueue::PutAudio(const uint8_t* data, uint32_t size, const AudioBlockFormat& format) {
  return Put(size, [&](FrameNode& node) {
    node.audio = format;
    return node.attached.Assign({data, size});
  });
}

FrameNode* CDataQueue::GetWriteNode() {
  std::lock_guard lock(mutex_);
  return WriteNode();
}

bool CDataQueue::CommitWriteNode() {
  std::lock_guard lock(mutex_);
  if (used_ == ring_.size() || !At(used_) || !At(used_)->Filled()) return false;
  Commit();
  return true;
}

FrameNode* CDataQueue::GetReadNode() {
  std::lock_guard lock(mutex_);
  return readable_ > 0 ? At(0).get() : nullptr;
}

FrameNode* CDataQueue::GetFollowingNode() {
  std::lock_guard lock(mutex_);
  return readable_ > 1 ? At(1).get() : nullptr;
}

bool CDataQueue::PopReadNode() {
  std::lock_guard lock(mutex_);
  if (readable_ == 0) return false;
  NodePointer& node = At(0);
  if (!node->IsRefresh()) std::swap(node, held_);
  if (node) node->Clear();
  first_ = (first_ + 1) % GetCapacity();
  --used_;
  --readable_;
  return true;
}

bool CDataQueue::MoveOldestTo(CDataQueue& target) {
  FrameNode* const from = GetReadNode();
  FrameNode* const to = from ? target.GetWriteNode() : nullptr;
  if (!to) return false;
  std::swap(*from, *to);
  target.CommitWriteNode();
  return PopReadNode();
}

FrameNode* CDataQueue::GetHeldNode() {
  std::lock_guard lock(mutex_);
  return held_ && held_->Filled() ? held_.get() : nullptr;
}

void CDataQueue::ClearHeldNode() {
  std::lock_guard lock(mutex_);
  if (held_) held_->Clear();
}

uint32_t CDataQueue::GetFreeCount() {
  std::lock_guard lock(mutex_);
  return GetCapacity() - used_;
}

uint32_t CDataQueue::GetUsedCount() {
  std::lock_guard lock(mutex_);
  return used_;
}

void CDataQueue::Reset() {
  std::lock_guard lock(mutex_);
  for (NodePointer& node : ring_) {
    if (node) node->Clear();
  }
  used_ = readable_ = 0;
  gathering_ = order_ == kReversed;
}

void CDataQueue::Reverse() {
  std::lock_guard lock(mutex_);
  if (order_ != kReversed) return;
  const uint32_t begin = gathering_ ? readable_ : 0;
  for (uint32_t front = begin, back = used_; front + 1 < back; ++front) std::swap(At(front), At(--back));
  readable_ = used_;
  gathering_ = true;
}

void CDataQueue::DropAlternate() {
  std::lock_guard lock(mutex_);
  const uint32_t count = used_ - readable_;
  if (!gathering_ || count == 0) return;
  const uint32_t kept = std::max(count / 2, 1u);
  for (uint32_t i = 1; i < kept; ++i) std::swap(At(readable_ + i), At(readable_ + 2 * i));
  for (uint32_t i = kept; i < count; ++i) At(readable_ + i)->Clear();
  used_ = readable_ + kept;
}

ResultCode CDataQueue::FindByStamp(uint32_t stamp_ms, FrameNode** found) {
  std::lock_guard lock(mutex_);
  for (uint32_t i = 0; i < used_; ++i) {
    if (At(i)->record.stamp_ms != stamp_ms) continue;
    *found = At(i).get();
    return TQ_OK;
  }
  return TQ_ERR_NOT_FOUND;
}

ResultCode CDataQueue::FindNearestStamp(uint32_t stamp_ms, uint32_t tolerance_ms, FrameNode** found) {
  std::lock_guard lock(mutex_);
  const auto distance = [&](uint32_t place) {
    const uint32_t stamp = At(place)->record.stamp_ms;
    return std::max(stamp, stamp_ms) - std::min(stamp, stamp_ms);
  };
  for (uint32_t i = 0; i < used_; ++i) {
    const uint32_t here = distance(i);
    const bool last = i + 1 == used_;
    if (here == 0 || (last && here <= uint64_t{tolerance_ms} + 1000) ||
        (!last && i > 0 && here < distance(i - 1) && here <= distance(i + 1))) {
      *found = At(i).get();
      return TQ_OK;
    }
  }
  return TQ_ERR_NOT_FOUND;
}

}  // namespace tessel
