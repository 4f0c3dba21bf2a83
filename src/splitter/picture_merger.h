// Codec 1 decodes a P picture and the B pictures behind it as one unit, each with its own 20-byte header.
#pragma once

#include "splitter/frame_buffer.h"

namespace tessel {

class PictureMerger {
 public:
  // Takes the next picture; `b_pictures` B pictures follow each P picture. Gives the number of pictures of the unit
  // that is complete now, 0 while some are missing. A unit of one picture stays where the caller has it.
  uint32_t Add(FrameType type, uint32_t b_pictures, uint8_t* picture, uint32_t length) {
    const bool joins = type == kFrameB && (held_ > 0 || b_pictures > 0);
    if (!joins) Reset();  // what was held has lost a B picture
    if (!joins && (type != kFrameP || b_pictures == 0)) {
      unit_ = picture;
      length_ = length;
      return 1;
    }
    if ((joins && held_ == 0) || !merged_.Append({picture, length})) {
      Reset();  // a B picture without its P picture, or no memory
      return 0;
    }
    if (++held_ != b_pictures + 1) return 0;
    unit_ = merged_.payload();
    length_ = merged_.size();
    const uint32_t pictures = held_;
    held_ = 0;
    return pictures;
  }
  void Reset() {
    merged_.Clear();
    held_ = 0;
  }

  static FrameType TypeOf(uint32_t pictures, FrameType type) {
    return pictures <= 1 ? type : pictures == 2 ? kFramePB : kFramePBB;
  }

  uint8_t* unit() { return unit_; }  // valid until the next Add
  uint32_t length() const { return length_; }

 private:
  FrameBuffer merged_;
  uint32_t held_ = 0;
  uint8_t* unit_ = nullptr;
  uint32_t length_ = 0;
};

}  // namespace tessel
