// What the frame probe needs of MPEG-4 Part 2 headers (ISO/IEC 14496-2).
#pragma once

#include "core/bytes/byte_reader.h"
#include "core/media/frame_probe.h"

namespace tessel {

// The video object layer, from the byte behind its start code on. False for damage and for pictures under 32 pixels.
bool ReadMpeg4ObjectLayer(ByteSpan header, FrameProbeInfo* info);

}  // namespace tessel
