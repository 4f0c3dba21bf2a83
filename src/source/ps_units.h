// Reads the start code and length of program stream units (ISO/IEC 13818-1, 2.5.3). `unit` must have at least
// kPesLengthEnd bytes.
#pragma once

#include "format/mpeg2/packets.h"

namespace tessel {

inline bool BeginsWithStartCode(ByteSpan unit) { return LoadBe32(unit.data()) >> 8 == 1; }
inline size_t PsUnitSize(ByteSpan unit) { return kPesLengthEnd + LoadBe16(&unit[kPsStartCodeSize]); }

}  // namespace tessel
