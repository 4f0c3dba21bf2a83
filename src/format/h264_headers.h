// Reads the H.264 headers (ITU-T H.264, 7.3) that describe a picture: its size, type and number. Units are passed
// without start code and NAL header.
#pragma once

#include "base/bytes/bit_reader.h"
#include "format/frame_probe.h"

namespace tessel {

// The fields of a sequence parameter set that are needed to read frame_num and the picture order count of a slice.
struct H264Counting {
  bool fields = false;  // pictures may be fields
  bool colour_planes = false;
  uint8_t frame_bits = 0;  // the size of frame_num
  uint8_t order_bits = 0;  // the size of pic_order_cnt_lsb; 0 if slices don't have one (pic_order_cnt_type 1 and 2)
};
struct H264SliceCounts {
  uint32_t frame = 0;  // frame_num
  uint32_t order = 0;  // pic_order_cnt_lsb
  uint8_t field = 0;   // 1 top field, 2 bottom field, 0 frame
};

// Reads a sequence parameter set into `info` and, unless null, `counting`. Returns false and changes nothing if it
// finds no valid size in the set.
bool ReadH264Sequence(ByteSpan unit, FrameProbeInfo* info, H264Counting* counting = nullptr);
// Returns 0 for switching slices (SP and SI) and damaged headers.
FrameType ReadH264SliceType(ByteSpan unit);
H264SliceCounts ReadH264SliceCounts(ByteSpan unit, const H264Counting& counting, bool idr);

}  // namespace tessel
