// What the frame probe needs of H.264 headers (ITU-T H.264, 7.3). Units come without start code and NAL header.
#pragma once

#include "base/bytes/byte_reader.h"
#include "format/frame_probe.h"

namespace tessel {

// Size, interlacing, frame rate and references. False for a damaged set, which changes nothing.
bool ReadH264Sequence(ByteSpan unit, FrameProbeInfo* info);
FrameType ReadH264SliceType(ByteSpan unit);  // 0 for switching slices and damage

}  // namespace tessel
