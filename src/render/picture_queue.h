// The pictures between decoder and screen, with the analysis data that belongs to them.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>

#include "core/media/frame_queue.h"
#include "picture/deinterlace.h"
#include "render/reverse_cache.h"

namespace tessel {

// One thread at a time brings pictures and data; whoever has the display's turn takes pictures; questions come from any
// thread. Switching reverse play and Reset expect that nobody brings or takes.
class PictureQueue {
 public:
  PictureQueue();

  ResultCode SetNodeCount(uint32_t nodes);  // until the first picture
  uint32_t GetNodeCount();
  void GetCounts(uint32_t* used, uint32_t* free);  // of the display queue
  uint32_t GetWaiting();                           // pictures not shown yet, those of reverse play included
  void Reset();                                    // drops all but the picture shown last
  void ClearShown();

  // Bringing. TQ_ERR_NO_ROOM: nothing was taken.
  ResultCode Put(const uint8_t* data, uint32_t size, const DecodedFrameRecord& record);
  // Straight to the display, also in reverse play: the picture that a seek has found.
  ResultCode PutFound(const uint8_t* data, uint32_t size, ByteSpan private_info, const DecodedFrameRecord& record);
  ResultCode PutPrivateInfo(const PrivateInfoRecord& info, uint32_t stamp_ms);
  void PutWatermark(ByteSpan bytes, uint32_t stamp_ms);
  void SetReverse(bool on);
  bool IsReverse();
  ResultCode Flush();  // in reverse play, when nothing more comes

  // Taking. The head is the display's until Pop; then it is the one shown last, until the next Pop.
  FrameNode* Head();
  void Pop();
  FrameNode* Shown();
  void BlackenShown();

  // Calls `read` with the next picture or the one shown last and answers what it answers; `none` when there is none.
  // The renderer's lock is held meanwhile.
  template <class Read>
  ResultCode ReadNext(ResultCode none, Read read) {
    std::lock_guard lock(mutex_);
    const FrameNode* const frame = display_->GetReadNode();
    return frame ? read(*frame) : none;
  }
  template <class Read>
  ResultCode ReadShown(ResultCode none, Read read) {
    std::lock_guard lock(mutex_);
    const FrameNode* const frame = display_->GetHeldNode();
    return frame ? read(*frame) : none;
  }

 private:
  ResultCode GetWriteNode(DecodedFrameRecord* record, FrameNode** node);
  bool Fill(FrameNode& node, const uint8_t* data, uint32_t size, const DecodedFrameRecord& record);
  bool Deinterlace(const uint8_t* source, uint8_t* target, const DecodedFrameRecord& record);
  void AttachPrivateInfo(FrameNode& node);
  FrameNode* FindPicture(uint32_t stamp_ms);

  // The renderer's lock. Guards the queues, what is in them and the fields below. The head is used without it while it
  // is shown, and so is the node that is being filled.
  std::mutex mutex_;
  std::unique_ptr<CDataQueue> display_;
  std::unique_ptr<CDataQueue> private_;  // records whose picture has not come yet; made with the first
  std::optional<ReverseCache> reverse_;  // during reverse play
  const FrameNode* head_ = nullptr;      // while it is shown; data for it is too late
  bool begun_ = false;
  uint32_t frame_interval_ms_ = 0;  // of the last picture that came
  std::array<uint8_t, 24> additional_info_ = {};

  Deinterlacer deinterlacer_;  // of the thread that brings pictures
};

}  // namespace tessel
