// The coefficients of a block: read, scaled, transformed and added to the prediction that stands in the picture. A
// block that fails adds nothing and leaves nothing behind.
#pragma once

#include "codec/svac/svac_decoder.h"

namespace tessel {

bool SVACDEC_DecodeLumaBlock8x8(SvacDecoder& d, bool intra, uint8_t* dst);
bool SVACDEC_DecodeLumaBlock4x4(SvacDecoder& d, uint8_t* dst);
// The components that the macroblock's pattern names.
bool SVACDEC_DecodeChromaResidual(SvacDecoder& d);

}  // namespace tessel
