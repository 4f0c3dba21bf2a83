// Reads the headers above the slice layer (ISO/IEC 13818-2 6.2.2 and 6.2.3).
#pragma once

#include "codec/mpeg2/mpeg2_context.h"
#include "codec/mpeg2/mpeg2_start_codes.h"

namespace tessel {

// Whether a start code begins a header or ends the sequence. This excludes slices, and codes that don't belong in a
// video stream, such as those of the systems layer.
bool Mpeg2IsHeader(uint8_t code);

// Reads the header at the current start code into the context.
CodecResult Mpeg2ReadHeader(Mpeg2DecContext& context, const Mpeg2StartCodes& codes);

}  // namespace tessel
