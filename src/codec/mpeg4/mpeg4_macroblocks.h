// The macroblocks of a VOP, into frame_current (ISO/IEC 14496-2 6.2.6).
#pragma once

#include "codec/mpeg4/mpeg4_context.h"

namespace tessel {

// The context's reader stands at the first macroblock. False for damage. Where a video packet is missing, the picture
// keeps what its memory held.
bool Mpeg4DecodeIVop(Mpeg4DecContext& context);
bool Mpeg4DecodePVop(Mpeg4DecContext& context);
bool Mpeg4DecodeBVop(Mpeg4DecContext& context);

}  // namespace tessel
