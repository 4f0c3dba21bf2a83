// Motion compensation (ISO/IEC 13818-2 7.6). Writes into the context's current picture, and never reads outside the
// frames.
#pragma once

#include "codec/mpeg2/mpeg2_context.h"
#include "codec/mpeg2/mpeg2_macroblock.h"

namespace tessel {

// Predicts a macroblock. Coded vectors that point outside the picture are clamped to its edge.
void Mpeg2PredictMacroblock(const Mpeg2DecContext& context, const Mpeg2Macroblock& mb);

// Predicts `count` macroblocks of one row with the motion of `mb`, which is the first of them. If a prediction would
// have to be read from outside a plane, the block stays unchanged.
void Mpeg2PredictSkipped(const Mpeg2DecContext& context, const Mpeg2Macroblock& mb, int count);

}  // namespace tessel
