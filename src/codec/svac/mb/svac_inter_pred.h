// Motion compensation of the current macroblock from its cells, in both lists. These are the choices for interRecon.
#pragma once

#include "codec/svac/svac_decoder.h"

namespace tessel {

void SVACDEC_ReconstructInter(SvacDecoder& d, int mb_type);
// With weights where the slice or the macroblock switches them on.
void SVACDEC_ReconstructInterWeightedP(SvacDecoder& d, int mb_type);
void SVACDEC_ReconstructInterWeightedB(SvacDecoder& d, int mb_type);

}  // namespace tessel
