// Takes snapshots of the picture on the screen.
#pragma once

#include <cstdint>

#include "base/media/frame_queue.h"
#include "base/media/renderer.h"
#include "picture/picture_tools.h"

namespace tessel {

// A copy of a picture or of part of it, so the display can continue during the slow encoding.
class Snapshot {
 public:
  // Copies the part of the picture inside `rect`, or all of it if `rect` is null. The right and bottom of `rect` are
  // the last column and row. `rect` is adjusted to a part that can be cut out, with sides that are multiples of 16.
  // Returns TQ_ERR_PARAM if `rect` extends beyond the picture or is too small.
  ResultCode Take(const FrameNode& frame, _TQ_RECT_* rect);

  ResultCode Encode(const PictureRequest& request) const;  // returns TQ_ERR_BUFFER_SMALL if the result doesn't fit
  ResultCode Save(_TQ_PICTURE_ format, int32_t quality, const char* path) const;

  const SnapshotPicture& picture() const { return picture_; }
  uint8_t* data() { return bytes_.data(); }  // the pixels, which can be drawn on

 private:
  NodeBuffer bytes_;
  SnapshotPicture picture_;
};

}  // namespace tessel
