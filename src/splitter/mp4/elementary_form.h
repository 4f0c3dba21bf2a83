// Samples of MP4 files lack what decoders need in each frame: start codes, parameter sets, sound headers.
#pragma once

#include <vector>

#include "core/media/mp4_boxes.h"
#include "splitter/frame_buffer.h"

namespace tessel {

class ElementaryForm {
 public:
  // The format's bytes must stay as long as this.
  explicit ElementaryForm(const Mp4Format& format);

  // False when the sample is damaged, or the frame too large. A sample may hold nothing that a decoder needs.
  bool Append(ByteSpan sample, bool key, FrameBuffer* frame) const;

 private:
  void ReadAvcConfig();
  bool AppendAvc(ByteSpan sample, bool key, FrameBuffer* frame) const;
  bool AppendAac(ByteSpan sample, FrameBuffer* frame) const;

  CodecId codec_;
  ByteSpan config_;
  uint32_t length_size_ = 4;    // H.264: bytes of the length in front of each NAL unit
  std::vector<ByteSpan> sets_;  // H.264: parameter sets
};

}  // namespace tessel
