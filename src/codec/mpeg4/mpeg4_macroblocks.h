// Decodes the macroblocks of a VOP into frame_current (ISO/IEC 14496-2 6.2.6).
#pragma once

#include "codec/mpeg4/mpeg4_context.h"

namespace tessel {

// Decode all macroblocks of a VOP. The context's reader must be at the first one. Return false if the data is damaged.
// If a video packet is missing, its part of the frame keeps its old contents.
bool Mpeg4DecodeIVop(Mpeg4DecContext& context);
bool Mpeg4DecodePVop(Mpeg4DecContext& context);
bool Mpeg4DecodeBVop(Mpeg4DecContext& context);

}  // namespace tessel
