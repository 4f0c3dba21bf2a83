// The slice and macroblock layers (ISO/IEC 13818-2 6.2.4 and 6.2.5).
#pragma once

#include "codec/mpeg2/mpeg2_context.h"
#include "codec/mpeg2/mpeg2_start_codes.h"

namespace tessel {

struct Mpeg2SliceResult {
  int macroblocks = 0;  // skipped ones too
  bool bad = false;     // The slice leaves the picture, or a vector needs an f_code of 0.
};

// Into the context's current picture. A code that no table knows only ends the slice.
Mpeg2SliceResult Mpeg2DecodeSlice(const Mpeg2DecContext& context, int row, Mpeg2BitReader bits);

}  // namespace tessel
