// What the frame probe needs of H.265 headers (ITU-T H.265, 7.3). Units come with their 2-byte header.
#pragma once

#include "base/bytes/byte_reader.h"
#include "format/frame_probe.h"

namespace tessel {

// What stands in front of the order count in a slice, by the last parameter sets, and how fast it counts.
struct H265Counting {
  uint8_t order_bits = 0;  // 0: no sequence was seen yet
  bool colour_planes = false;
  bool output_flag = false;
  uint8_t extra_bits = 0;
  double picture_rate = 0;  // pictures a second; 0: not told
};

// Sets the size. False for a damaged set, which changes nothing.
bool ReadH265Sequence(ByteSpan unit, FrameProbeInfo* info, H265Counting* counting = nullptr);
// Call it before ReadH265Sequence: the video set comes in front of the sequence set.
void ReadH265VideoSet(ByteSpan unit, H265Counting* counting);
void ReadH265PictureSet(ByteSpan unit, H265Counting* counting);
// Reads the order count of a picture from its first slice. 0 for pictures from which the count begins anew.
uint32_t ReadH265Order(ByteSpan unit, const H265Counting& counting);
// Reads the type of a picture from its first slice. 0 for other slices and damage. Pictures whose parameter set adds
// extra bits to the slice header are not told right.
FrameType ReadH265SliceType(ByteSpan unit);

}  // namespace tessel
