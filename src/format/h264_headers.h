// What the frame probe needs of H.264 headers (ITU-T H.264, 7.3). Units come without start code and NAL header.
#pragma once

#include "base/bytes/bit_reader.h"
#include "format/frame_probe.h"

namespace tessel {

// What a reader must know of the sequence to read the counts in its slices.
struct H264Counting {
  bool fields = false;  // pictures may be fields
  bool colour_planes = false;
  uint8_t frame_bits = 0;
  uint8_t order_bits = 0;  // 0: pictures are shown in the order that they are decoded in, or by a rule of their own
};
struct H264SliceCounts {
  uint32_t frame = 0;
  uint32_t order = 0;
  uint8_t field = 0;  // 1 top, 2 bottom; 0: a frame
};

// Size, interlacing, frame rate and references. False for a damaged set, which changes nothing.
bool ReadH264Sequence(ByteSpan unit, FrameProbeInfo* info, H264Counting* counting = nullptr);
FrameType ReadH264SliceType(ByteSpan unit);  // 0 for switching slices and damage
H264SliceCounts ReadH264SliceCounts(ByteSpan unit, const H264Counting& counting, bool idr);

}  // namespace tessel
