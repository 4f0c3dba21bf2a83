// Reads the H.265 headers (ITU-T H.265, 7.3) that describe a picture: its size, type and picture order count. Units are
// passed with their 2-byte NAL header.
#pragma once

#include "base/bytes/byte_reader.h"
#include "format/frame_probe.h"

namespace tessel {

// The picture rate, and the fields of the parameter sets that are needed to read the picture order count of a slice.
struct H265Counting {
  uint8_t order_bits = 0;  // the size of slice_pic_order_cnt_lsb; 0 until a sequence parameter set has been read
  bool colour_planes = false;
  bool output_flag = false;  // output_flag_present_flag
  uint8_t extra_bits = 0;    // num_extra_slice_header_bits
  double picture_rate = 0;   // in pictures per second, 0 if unknown
};

// Reads a sequence parameter set. Stores the size in `info` and, unless null, the other values in `counting`. Returns
// false and changes nothing if it finds no valid size in the set.
bool ReadH265Sequence(ByteSpan unit, FrameProbeInfo* info, H265Counting* counting = nullptr);
// Reads the picture rate from a video parameter set. Call it before ReadH265Sequence, whose picture rate takes
// precedence.
void ReadH265VideoSet(ByteSpan unit, H265Counting* counting);
// Reads a picture parameter set, which determines the optional fields of slice headers.
void ReadH265PictureSet(ByteSpan unit, H265Counting* counting);
// Returns the picture order count (slice_pic_order_cnt_lsb) from the first slice of a picture, or 0 for an IDR picture.
uint32_t ReadH265Order(ByteSpan unit, const H265Counting& counting);
// Returns the type of a picture from its first slice, or 0 for other slices and damaged headers. The result is wrong if
// the picture parameter set adds extra bits to slice headers.
FrameType ReadH265SliceType(ByteSpan unit);

}  // namespace tessel
