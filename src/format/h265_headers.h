// What the frame probe needs of H.265 headers (ITU-T H.265, 7.3). Units come with their 2-byte header.
#pragma once

#include "base/bytes/byte_reader.h"
#include "format/frame_probe.h"

namespace tessel {

// Sets the size. False for a damaged set, which changes nothing.
bool ReadH265Sequence(ByteSpan unit, FrameProbeInfo* info);
// Of the first slice of a picture in the base layer; 0 for other slices and damage. Pictures whose parameter set adds
// extra bits to the slice header are not told right.
FrameType ReadH265SliceType(ByteSpan unit);

}  // namespace tessel
