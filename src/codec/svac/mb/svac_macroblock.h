// The macroblock layer. False ends the slice.
#pragma once

#include "codec/svac/mb/svac_arith_syntax.h"
#include "codec/svac/svac_decoder.h"

namespace tessel {

inline uint32_t SvacReadMbType(SvacDecoder& d) { return d.arithmetic() ? SVACDEC_AeMbType(d) : d.bits.Ue(); }

// Type 0 has 4x4 blocks, the others 8x8 blocks; without arithmetic coding they also tell the pattern.
bool SVACDEC_DecodeIntraMb(SvacDecoder& d, uint32_t intra_type);
bool SVACDEC_DecodeInterMb(SvacDecoder& d, SvacMbType type);
// One that no slice codes: enlarged from the base layer, or as it was in the picture before.
void SVACDEC_FillBackgroundMb(SvacDecoder& d);

}  // namespace tessel
