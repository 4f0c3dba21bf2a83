// Predicts the current macroblock of the enhancement layer from the same place of the base layer, whose border is
// filled.
#pragma once

#include "codec/svac/svac_decoder.h"

namespace tessel {

void SVACDEC_UpsampleBaseLuma(SvacDecoder& d);
void SVACDEC_UpsampleBaseChroma(SvacDecoder& d);

}  // namespace tessel
