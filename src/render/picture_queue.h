// The pictures between decoder and screen, with the analysis data that belongs to them.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>

#include "base/media/frame_queue.h"
#include "base/media/picture_pool.h"
#include "base/media/renderer.h"
#include "base/media/settings.h"
#include "picture/deinterlace.h"
#include "render/reverse_cache.h"
#include "render/waiting_data.h"

namespace tessel {

// One thread at a time brings pictures and data: the pump, or the caller in a seek. The thread with the display's turn
// takes pictures. Any thread may ask questions. Reset, and switching reverse play or motion flow, expect that the
// caller has all turns of the player.
class PictureQueue {
 public:
  explicit PictureQueue(const SharedSettings& settings) : settings_(settings) {}

  struct Counts {
    uint32_t used = 0;  // Nodes of the display queue that hold a picture.
    uint32_t free = 0;
    uint32_t reversing = 0;  // pictures in the reverse cache
    uint32_t diverted = 0;   // Pictures that wait for motion flow, with the one it is working on.
    uint32_t computed = 0;   // How many of the used nodes hold a picture that motion flow has computed.
  };
  static constexpr uint32_t kMotionFlowNodes = 3;

  std::optional<Counts> GetCounts();  // Empty before the first picture, which makes the display queue.
  bool Exists() { return GetCounts().has_value(); }
  void Reset();  // Drops all pictures but the one that was shown last.
  void ClearShown();
  // Drops all pictures that are surfaces, so that their decoder may free them. False while the display uses one.
  bool DropSurfaces();

  // For the thread that brings pictures. TQ_ERR_NO_ROOM: nothing was taken.
  ResultCode Put(const uint8_t* data, uint32_t size, DecodedFrameRecord record);
  // Straight to the display, also in reverse play: the picture that a seek has found.
  ResultCode PutFrame(const uint8_t* data, uint32_t size, const DecodedFrameRecord& record);
  // These two throw when memory runs out.
  ResultCode PutPrivateInfo(const PrivateInfoRecord& info, uint32_t stamp_ms);
  ResultCode AttachExtraData(ByteSpan bytes, uint32_t stamp_ms);
  void SetReverse(bool on);
  bool IsReverse();
  bool TurnGroup();  // see IRenderer

  // For the motion-flow thread, which passes pictures on (diverted_pictures.cpp); see IRenderer. Once motion flow is
  // off, the pictures that still wait for it go first. False while some find no room.
  bool ReleaseDiverted();
  bool PeekDiverted(DivertedPicture* picture);
  void PutComputed(const DecodedFrameRecord& record);
  void PassDiverted(float frame_rate);

  // For the display. A borrowed picture is the display's alone until it is given back or popped.
  FrameNode* BorrowNext();
  FrameNode* BorrowShown();
  void GiveBack();
  void Pop();  // The picture that was next becomes the one that was shown last.
  // As in FrameNode, under the lock: another thread may just be asking about the picture.
  void Replace(FrameNode& borrowed, PictureMemory picture);
  void Cover(FrameNode& borrowed, PictureMemory copy);
  bool BlackenShown();

  // Calls `read` with the next picture or the one shown last, under the renderer's lock. False when there is none.
  template <class Read>
  bool ReadNext(Read read) {
    return ReadNode(&CDataQueue::GetReadNode, read);
  }
  template <class Read>
  bool ReadFollowing(Read read) {
    return ReadNode(&CDataQueue::GetFollowingNode, read);
  }
  template <class Read>
  bool ReadShown(Read read) {
    return ReadNode(&CDataQueue::GetHeldNode, read);
  }

 private:
  using Choice = FrameNode* (CDataQueue::*)();

  template <class Read>
  bool ReadNode(Choice choice, Read read) {
    std::lock_guard lock(mutex_);
    const FrameNode* const frame = Choose(choice);
    if (frame) read(*frame);
    return frame != nullptr;
  }
  ResultCode SelectInputQueue(DecodedFrameRecord* record, FrameNode** node);
  bool FillQueueNode(FrameNode& node, const uint8_t* data, uint32_t size, DecodedFrameRecord record);

  // These expect the lock.
  FrameNode* Choose(Choice choice) { return display_queue_ ? (*display_queue_.*choice)() : nullptr; }
  void EnsureQueues();
  bool HasMotionFlow() const { return settings_.Get(&PlayerSettings::motion_flow); }
  // Where a new picture goes in forward play.
  CDataQueue& InputQueue() { return HasMotionFlow() ? motion_flow_queue_ : *display_queue_; }
  bool ReleaseUnderLock();
  void InheritAnalysis(FrameNode& computed);
  void ResetQueues();
  void ClearHeldNode();
  std::optional<uint32_t> GroupBegin(const FrameNode& arriving);
  void StampAdditionalInfo(FrameNode& node);
  FrameNode* FindPicture(uint32_t stamp_ms);

  const SharedSettings& settings_;

  // The renderer's lock. Guards the members below and the pictures in the queues. The display uses a borrowed node
  // without it, and the thread that brings pictures the node that it is filling.
  std::mutex mutex_;
  std::unique_ptr<CDataQueue> display_queue_;
  WaitingData waiting_;
  std::optional<ReverseCache> reverse_cache_;  // Exists during reverse play only.
  CDataQueue motion_flow_queue_{kMotionFlowNodes};
  bool first_diverted_ = true;  // Motion flow has passed on no picture since the queues were emptied.
  const FrameNode* borrowed_ = nullptr;
  // The last additional data that has found its picture.
  PrivateInfoRecord::Additional additional_info_ = {};

  // These belong to the thread that brings pictures.
  Deinterlacer deinterlacer_;
  PicturePool deinterlaced_;
};

}  // namespace tessel
