// The queue between the thread that brings frames and the one that takes them.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "base/media/audio_block.h"
#include "base/media/decoded_frame.h"
#include "base/media/picture_pool.h"
#include "base/media/private_info.h"
#include "base/os/memory.h"
#include "base/os/result_code.h"

namespace tessel {

// Memory that a node keeps for its next frame. It only grows, and is not cleared.
class NodeBuffer {
 public:
  // Room for `size` bytes, 64-byte aligned; the old content may be gone. Null when memory runs out.
  uint8_t* Resize(uint32_t size);
  bool Assign(ByteSpan bytes);  // false when memory runs out
  void Clear() { size_ = 0; }

  uint8_t* data() { return bytes_.get(); }
  uint32_t size() const { return size_; }
  ByteSpan Bytes() const { return {bytes_.get(), size_}; }

 private:
  AlignedBytes bytes_;
  uint32_t capacity_ = 0;
  uint32_t size_ = 0;
};

class FrameNode {
 public:
  // Shares the record's storage, and copies what lies elsewhere. No data makes a refresh. False when memory runs out.
  bool SetFrame(const uint8_t* data, uint32_t size, const DecodedFrameRecord& frame_record);
  bool SetWatermark(ByteSpan watermark);

  // Puts a picture of the same size in the place of the present one, which may be a surface.
  void Replace(PictureMemory picture);
  // Lets picture() and data() give a changed copy. Null: they give the picture itself again.
  void Cover(PictureMemory copy) { cover_ = std::move(copy); }

  // Never written again: others may have it too.
  std::shared_ptr<const uint8_t[]> picture() const { return cover_ ? cover_ : record.storage; }
  const uint8_t* data() const { return cover_ ? cover_.get() : record.storage.get(); }
  uint32_t size() const { return size_; }
  bool Filled() const { return size_ != 0; }
  // Among pictures, a node without one: the display shows the last one again.
  bool IsRefresh() const { return !record.storage; }

  // The analysis record that is shown with the picture; null without one.
  PrivateInfoRecord* PrivateInfo();
  // The same, but makes an empty record when there is none. Null only when memory runs out.
  PrivateInfoRecord* MakePrivateInfo();

  void Clear();

  DecodedFrameRecord record;  // Only for pictures.
  AudioBlockFormat audio;     // Only for sound.
  NodeBuffer attached;        // A PrivateInfoRecord, the samples of a block of sound, or what else the owner keeps.

 private:
  PictureMemory cover_;
  uint32_t size_ = 0;
  NodeBuffer watermark_;  // record.watermark points here
};

// Memory is taken by the nodes as they are first used. Nodes that are handed out stay the queue's. A caller that uses
// one across several calls (read, then pop) must keep other threads from popping or resetting meanwhile.
class CDataQueue {
 public:
  enum Order {
    kInOrder,
    // For reverse play: frames gather in an open block, which Reverse turns round and hands out. Frames written before
    // the first Reverse come in order.
    kReversed,
  };
  explicit CDataQueue(uint32_t node_count, Order order = kInOrder);  // 1 to 400 nodes. Any other number gives 9.

  // TQ_ERR_NO_ROOM when full, TQ_ERR_PARAM without a size, TQ_ERR_ALLOC; nothing is queued then.
  ResultCode PutFrame(const uint8_t* data, uint32_t size, const DecodedFrameRecord& record, ByteSpan attached = {});
  ResultCode PutAudio(const uint8_t* data, uint32_t size, const AudioBlockFormat& format);

  // To fill a node in its place, take it, write it and commit it. Null when the queue is full or memory runs out.
  FrameNode* GetWriteNode();
  bool CommitWriteNode();  // false when the node is empty

  FrameNode* GetReadNode();       // the oldest, null when nothing can be read
  FrameNode* GetFollowingNode();  // the one behind it, likewise
  // Lets go of the oldest node. A picture becomes the held one, and its node's address stays good until the next pop.
  // What has no picture, a refresh or a block of sound, is gone at once.
  bool PopReadNode();
  // The oldest frame becomes the newest of another queue: the nodes exchange their memory. False when there is no frame
  // or no room.
  bool MoveOldestTo(CDataQueue& target);
  FrameNode* GetHeldNode();  // The picture that was taken out last. Null: none was.
  void ClearHeldNode();

  uint32_t GetCapacity() const { return static_cast<uint32_t>(ring_.size()); }
  uint32_t GetFreeCount();
  uint32_t GetUsedCount();  // Counts the frames of the open block too.

  void Reset();  // drops all but the held frame; a reversed queue then gathers until the next Reverse
  void Reverse();
  void DropAlternate();  // every second frame of the open block, to make room

  // These look at all frames, also at the oldest, which another thread may be showing.
  ResultCode FindByStamp(uint32_t stamp_ms, FrameNode** found);
  // The frame whose neighbours are both farther away, or else the last one, when it is nearer than tolerance + 1 s. The
  // first one counts only when its stamp is equal or when it is alone: it is about to leave.
  ResultCode FindNearestStamp(uint32_t stamp_ms, uint32_t tolerance_ms, FrameNode** found);
  template <class Visit>
  void ForEachNode(Visit visit) {
    std::lock_guard lock(mutex_);
    for (uint32_t i = 0; i < used_; ++i) visit(*At(i), /*in_open_block=*/i >= readable_);
  }

 private:
  using NodePointer = std::unique_ptr<FrameNode>;

  // `place` counts from the oldest node.
  NodePointer& At(uint32_t place) { return ring_[(first_ + place) % ring_.size()]; }
  template <class Fill>
  ResultCode Put(uint32_t size, Fill fill);
  FrameNode* WriteNode();
  void Commit();

  std::mutex mutex_;  // guards everything below; taken inside the renderer's lock
  std::vector<NodePointer> ring_;
  NodePointer held_;
  const Order order_;
  uint32_t first_ = 0;     // the oldest node
  uint32_t used_ = 0;      // filled nodes
  uint32_t readable_ = 0;  // How many of the filled nodes stand before the open block, and so can be read.
  bool gathering_ = false;
};

}  // namespace tessel
