// Reverse play: pictures are decoded forwards, group by group, and shown backwards.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "base/media/frame_queue.h"

namespace tessel {

// The pictures of the group that is being decoded gather here. When the key picture of the next group comes, they are
// turned round and flow into the display queue as that has room, while the next group gathers. Expects the renderer's
// lock.
class ReverseCache {
 public:
  // False: reverse play leaves this picture out, as it does with some of a layered stream. Other pictures of such
  // streams begin a group without being marked, and are marked here.
  bool Accept(DecodedFrameRecord* record);

  // Finds the node for a picture. TQ_ERR_NO_ROOM: bring it again later. TQ_OK without a node: the group is too large
  // for the cache, and this picture is left out.
  ResultCode GetWriteNode(const DecodedFrameRecord& record, CDataQueue& display, FrameNode** node);
  // Turns the group that gathers, and moves pictures on. Expects that Queue() exists.
  void TurnGroup(CDataQueue& display);
  void MoveTo(CDataQueue& display);  // Moves turned pictures into the display queue, as far as that has room.
  void Reset();

  CDataQueue* Queue() { return queue_.get(); }  // null before the first picture

 private:
  bool BeginsGroup(const DecodedFrameRecord& record) const;

  std::unique_ptr<CDataQueue> queue_;
  uint32_t last_stamp_ms_ = 0;  // The stamp of the picture that was taken last.
  uint32_t thinning_ = 0;       // One of 2^thinning_ pictures is kept.

  bool key_seen_ = false;                // Whether a key picture has come. Only layered streams use it.
  std::optional<uint32_t> group_start_;  // the number of the first picture after the last key picture
};

}  // namespace tessel
