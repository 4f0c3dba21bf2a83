// Merges pictures of legacy H.264 into units. A unit is a P picture and the B pictures after it, each with its own
// 20-byte header.
#pragma once

#include <utility>

#include "format/frame_buffer.h"

namespace tessel {

// Whether the picture is interlaced. Its 20-byte header must be complete.
inline bool IsInterlacedPicture(ByteSpan picture) { return (LoadLe32(&picture[8]) & 0x20) != 0; }
// Returns the size of the picture, including its 20-byte header, which must be complete.
inline uint64_t PictureSize(ByteSpan picture) { return kVideoFrameHeaderSize + uint64_t{LoadLe32(&picture[16])}; }

class PictureMerger {
 public:
  // Returns false if a picture that this one refers to is missing or belongs to an incomplete unit. I pictures refer to
  // none.
  bool Expects(FrameType type, uint32_t b_pictures) const {
    return type == kFrameI || b_pictures == 0 || (type == kFrameB) == (held_ > 0);
  }
  // Adds the next picture. Each P picture is followed by `b_pictures` B pictures. Returns the number of pictures in the
  // unit that is now complete, or 0 if none is. A picture that is a unit by itself is not copied.
  uint32_t Add(FrameType type, uint32_t b_pictures, ByteSpan picture) {
    const bool joins = type == kFrameB;
    if (!joins) Reset();  // drops a unit that lacks a B picture
    if (!joins && (type != kFrameP || b_pictures == 0)) return 1;
    if ((joins && held_ == 0) || !merged_.Append(picture)) {
      Reset();  // a B picture without its P picture, or out of memory
      return 0;
    }
    return ++held_ > b_pictures ? std::exchange(held_, 0) : 0;
  }
  void Reset() {
    merged_.Clear();
    held_ = 0;
  }

  // Returns the bytes of a complete unit of several pictures, valid until the next Add.
  std::span<uint8_t> unit() const { return merged_.bytes(); }
  static FrameType TypeOf(uint32_t pictures) { return pictures == 2 ? kFramePB : kFramePBB; }

 private:
  FrameBuffer merged_;
  uint32_t held_ = 0;
};

}  // namespace tessel
