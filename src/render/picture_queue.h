// The pictures between decoder and screen, with the analysis data that belongs to them.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>

#include "base/media/frame_queue.h"
#include "base/media/renderer.h"
#include "base/media/settings.h"
#include "picture/deinterlace.h"
#include "render/reverse_cache.h"
#include "render/waiting_data.h"

namespace tessel {

// One thread at a time brings pictures and data; whoever has the display's turn takes pictures; questions come from any
// thread. Switching reverse play or motion flow and Reset expect that nobody brings, passes on or takes.
class PictureQueue {
 public:
  explicit PictureQueue(const SharedSettings& settings) : settings_(settings) {}

  struct Counts {
    uint32_t used = 0;  // nodes of the display queue
    uint32_t free = 0;
    uint32_t reversing = 0;  // pictures in the reverse cache
    uint32_t diverted = 0;   // in the motion-flow queue, the one in work included
    uint32_t computed = 0;   // of the used nodes
  };
  static constexpr uint32_t kMotionFlowNodes = 3;

  std::optional<Counts> GetCounts();  // none before the first picture, which makes the display queue
  bool Exists() { return GetCounts().has_value(); }
  void Reset();  // drops all but the picture shown last
  void ClearShown();
  bool DropSurfaces();  // all pictures, so that their decoder may free them; false while the display uses one

  // Bringing. TQ_ERR_NO_ROOM: nothing was taken.
  ResultCode Put(const uint8_t* data, uint32_t size, DecodedFrameRecord record);
  // Straight to the display, also in reverse play: the picture that a seek has found.
  ResultCode PutFrame(const uint8_t* data, uint32_t size, const DecodedFrameRecord& record);
  ResultCode PutPrivateInfo(const PrivateInfoRecord& info, uint32_t stamp_ms);
  ResultCode AttachExtraData(ByteSpan bytes, uint32_t stamp_ms);
  void SetReverse(bool on);
  bool IsReverse();
  bool TurnGroup();  // see IRenderer

  // Passing on, by the motion-flow thread (diverted_pictures.cpp); see IRenderer.
  // Once motion flow is off, the pictures that still wait for it go first. False while some find no room.
  bool ReleaseDiverted();
  bool PeekDiverted(DivertedPicture* picture);
  void PutComputed(const DecodedFrameRecord& record);
  void PassDiverted(float frame_rate);

  // Taking. What is borrowed is the display's alone until it is given back or popped.
  FrameNode* BorrowNext();
  FrameNode* BorrowShown();
  void GiveBack();
  uint8_t* Unshare(FrameNode& borrowed);           // as the node does it; questions may be looking at it
  void Pop();                                      // the next picture becomes the one shown last
  void Cover(FrameNode& borrowed, uint8_t* copy);  // see FrameNode
  bool BlackenShown();

  // Calls `read` with the next picture or the one shown last, under the renderer's lock. False when there is none.
  template <class Read>
  bool ReadNext(Read read) {
    return ReadNode(&CDataQueue::GetReadNode, read);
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
  bool FillQueueNode(FrameNode& node, const uint8_t* data, uint32_t size, const DecodedFrameRecord& record);
  bool DeinterlaceIntoNode(FrameNode& node, const uint8_t* data, const DecodedFrameRecord& record);

  // These expect the lock.
  FrameNode* Choose(Choice choice) { return display_queue_ ? (*display_queue_.*choice)() : nullptr; }
  void EnsureQueues();
  bool HasMotionFlow() const { return settings_.Get(&PlayerSettings::motion_flow); }
  CDataQueue& InputQueue() { return HasMotionFlow() ? motion_flow_queue_ : *display_queue_; }  // in forward play
  bool ReleaseUnderLock();
  void InheritAnalysis(FrameNode& computed);
  void ResetQueues();
  void ClearHeldNode();
  std::optional<uint32_t> GroupBegin(const FrameNode& arriving);
  void StampAdditionalInfo(FrameNode& node);
  FrameNode* FindPicture(uint32_t stamp_ms);

  const SharedSettings& settings_;

  // The renderer's lock. Guards the queues, what is in them and the fields below. A borrowed node is used without it,
  // and so is the node that is being filled.
  std::mutex mutex_;
  std::unique_ptr<CDataQueue> display_queue_;
  WaitingData waiting_;
  std::optional<ReverseCache> reverse_cache_;  // during reverse play
  CDataQueue motion_flow_queue_{kMotionFlowNodes};
  bool first_diverted_ = true;  // none was passed on since the queues were emptied
  const FrameNode* borrowed_ = nullptr;
  PrivateInfoRecord::Additional additional_info_ = {};  // the last that has found a picture

  Deinterlacer deinterlacer_;  // of the thread that brings pictures
};

}  // namespace tessel
