// Surveillance extension units: a list of records, each after a type byte, that ends with 0x80.
#pragma once

#include "codec/svac/svac_bits.h"
#include "codec/svac/svacdec.h"

namespace tessel {

// What was read before a failure stays in `ext`.
bool SVACDEC_ReadExtensionUnits(SvacBitReader& bits, SvacExtInfo& ext);

}  // namespace tessel
