// What the frame probe needs of the headers of SVAC, the surveillance codec of GB/T 25724. Units come without start
// code and NAL header.
#pragma once

#include "core/bytes/byte_reader.h"
#include "core/media/frame_probe.h"

namespace tessel {

// Size, interlacing and frame rate. False for damage and for sets with buffer parameters, which is also said on
// standard output; both change nothing.
bool ReadSvacSequence(ByteSpan unit, FrameProbeInfo* info);
FrameType ReadSvacSliceType(ByteSpan unit);  // of a unit of type 1

}  // namespace tessel
