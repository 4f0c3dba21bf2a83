// The loop filter of the current macroblock, right after its reconstruction: its left and top edges and, in luma,
// those inside it. These are the choices for deblockMb.
#pragma once

#include "codec/svac/svac_decoder.h"

namespace tessel {

void SVACDEC_DeblockMb(SvacDecoder& d, int mb_type);
// With the thresholds that SvacSetSliceThresholds has derived from the slice's QP.
void SVACDEC_DeblockMbFixedQp(SvacDecoder& d, int mb_type);
void SvacSetSliceThresholds(SvacDecoder& d);

}  // namespace tessel
