// Snapshots.
#pragma once

#include <cstdint>

#include "core/media/frame_queue.h"
#include "core/media/renderer.h"
#include "picture/picture_tools.h"

namespace tessel {

// A copy of a picture or of a part of it: encoding takes long, and the display goes on meanwhile.
class Snapshot {
 public:
  // `rect` is null for the whole picture. It is moved to where the picture can be cut: width and height become
  // multiples of 16. TQ_ERR_PARAM when it leaves the picture.
  ResultCode Take(const FrameNode& frame, _TQ_RECT_* rect);

  ResultCode Encode(const PictureRequest& request) const;  // TQ_ERR_BUFFER_SMALL: the buffer is too small
  ResultCode Save(_TQ_PICTURE_ format, int32_t quality, const char* path) const;

  uint32_t Width() const { return picture_.width; }
  uint32_t Height() const { return picture_.height; }
  uint32_t Size() const { return static_cast<uint32_t>(picture_.length); }

 private:
  AlignedBytes bytes_;
  SnapshotPicture picture_;
};

// The part of a width x height picture that a snapshot of `rect` shows; false when it leaves the picture.
struct PicturePart {
  uint32_t left = 0;
  uint32_t top = 0;
  uint32_t width = 0;
  uint32_t height = 0;
};
bool CropPicture(uint32_t width, uint32_t height, _TQ_RECT_* rect, PicturePart* part);

}  // namespace tessel
