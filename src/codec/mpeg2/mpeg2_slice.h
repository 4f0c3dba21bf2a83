// Decodes the slice and macroblock layers (ISO/IEC 13818-2 6.2.4 and 6.2.5).
#pragma once

#include "codec/mpeg2/mpeg2_context.h"
#include "codec/mpeg2/mpeg2_start_codes.h"

namespace tessel {

struct Mpeg2SliceResult {
  int macroblocks = 0;  // number of macroblocks in the slice, including skipped ones
  bool bad = false;     // the slice extends beyond the picture, or a vector uses the forbidden f_code 0
};

// Decodes a slice into the context's current picture. An invalid code for the address or type of a macroblock ends the
// slice, but is not reported.
Mpeg2SliceResult Mpeg2DecodeSlice(const Mpeg2DecContext& context, int row, Mpeg2BitReader bits);

}  // namespace tessel
