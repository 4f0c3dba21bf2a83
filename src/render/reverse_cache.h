// Reverse play: pictures are decoded forwards, group by group, and shown backwards.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "base/media/frame_queue.h"

namespace tessel {

// The group that is being decoded gathers here. The key picture of the next one turns it round; it then flows into the
// display queue, as pictures leave that, while the next group gathers. Expects the renderer's lock.
class ReverseCache {
 public:
  // Whether the picture belongs to reverse play at all. In layered streams some don't, and others begin a group without
  // being marked: `record` then says so.
  bool Accept(DecodedFrameRecord* record);

  // Answers where a picture goes. TQ_ERR_NO_ROOM: bring it again later. TQ_OK without a node:
  // the cache is too small for the group, and this picture is left out.
  ResultCode GetWriteNode(const DecodedFrameRecord& record, CDataQueue& display, FrameNode** node);
  void TurnGroup(CDataQueue& display);  // the one that gathers, and moves pictures on; expects a queue
  void MoveTo(CDataQueue& display);     // what was turned, as far as there is room
  void Reset();

  CDataQueue* Queue() { return queue_.get(); }  // null before the first picture

 private:
  bool BeginsGroup(const DecodedFrameRecord& record) const;

  std::unique_ptr<CDataQueue> queue_;
  uint32_t width_ = 0;  // of its pictures
  uint32_t height_ = 0;
  uint32_t last_stamp_ms_ = 0;  // of the picture taken last
  uint32_t thinning_ = 0;       // of 2 ^ thinning_ pictures one is kept

  bool key_seen_ = false;                // layered streams only
  std::optional<uint32_t> group_start_;  // the number of the first picture after the last key picture
};

}  // namespace tessel
