// One slice: its header, its references, and the walk over its macroblocks.
#pragma once

#include "codec/common/svac_sequence.h"

namespace tessel {

struct SvacDecoder;

enum class SvacSliceResult {
  kFailed,    // the macroblocks before the failure stay
  kDecoded,   // The frame or field has further slices.
  kComplete,  // This was the last slice of its frame or field.
};

// From the decoder's reader.
SvacSliceResult SVACDEC_DecodeSlice(SvacDecoder& d, SvacNalHeader nal);

}  // namespace tessel
