// Writes SVAC scripts as access units.
#pragma once

#include <vector>

#include "support/byte_writer.h"
#include "support/svac/script.h"

namespace tessel::test {

// Returns a unit with start code, header, payload and stop bit. Parameter sets get no emulation prevention bytes.
std::vector<uint8_t> SvacUnit(uint32_t type, BitWriter payload);
std::vector<uint8_t> SvacParameterSets(const SvacFormat& format);
std::vector<uint8_t> SvacSliceUnit(const SvacFormat& format, const SvacPictureScript& picture,
                                   const SvacSliceScript& slice);
std::vector<std::vector<uint8_t>> WriteSvac(const SvacScript& script);

// Writes a script as access units of AVS1-P2 (GB/T 20090.2). SVAC has adopted the inter prediction, the 8x8 intra
// prediction and the variable-length codes of that standard. The script must be in the style kCamera or kAvs1, and have
// one slice in each frame.
std::vector<std::vector<uint8_t>> WriteAvs1(const SvacScript& script);

}  // namespace tessel::test
