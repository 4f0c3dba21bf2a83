// Motion compensation (ISO/IEC 13818-2 7.6), into the context's current picture. No vector leads out of the frames.
#pragma once

#include "codec/mpeg2/mpeg2_context.h"
#include "codec/mpeg2/mpeg2_macroblock.h"

namespace tessel {

// A vector that points out of the picture stops at its edge.
void Mpeg2PredictMacroblock(const Mpeg2DecContext& context, const Mpeg2Macroblock& mb);

// `count` macroblocks of one row, from `mb` on and with its motion. What would be read outside a plane is left out.
void Mpeg2PredictSkipped(const Mpeg2DecContext& context, const Mpeg2Macroblock& mb, int count);

}  // namespace tessel
