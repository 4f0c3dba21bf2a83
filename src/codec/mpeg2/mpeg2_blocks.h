// Decodes the blocks of a macroblock (ISO/IEC 13818-2 7.2 to 7.5). Coefficients are read, put into place and
// dequantised in one pass, and then transformed.
#pragma once

#include "codec/mpeg2/mpeg2_context.h"
#include "codec/mpeg2/mpeg2_macroblock.h"
#include "codec/mpeg2/mpeg2_start_codes.h"

namespace tessel {

// Decodes all six blocks into the picture, and updates the DC predictors.
void Mpeg2DecodeIntraBlocks(const Mpeg2DecContext& context, Mpeg2BitReader& reader, Mpeg2Macroblock& mb);

// Decodes the blocks selected by mb.pattern, and adds them to the prediction in the picture.
void Mpeg2DecodeNonIntraBlocks(const Mpeg2DecContext& context, Mpeg2BitReader& reader, const Mpeg2Macroblock& mb);

}  // namespace tessel
