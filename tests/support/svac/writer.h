// Writes SVAC scripts as access units.
#pragma once

#include <vector>

#include "support/byte_writer.h"
#include "support/svac/script.h"

namespace tessel::test {

// Start code, header and the payload with its stop bit; escaped unless it is a parameter set.
std::vector<uint8_t> SvacUnit(uint32_t type, BitWriter payload);
std::vector<uint8_t> SvacParameterSets(const SvacFormat& format);
std::vector<uint8_t> SvacSliceUnit(const SvacFormat& format, const SvacPictureScript& picture,
                                   const SvacSliceScript& slice);
std::vector<std::vector<uint8_t>> WriteSvac(const SvacScript& script);

// The same decisions as pictures of AVS1-P2 (GB/T 20090.2), from which SVAC has its inter and 8x8 intra prediction and
// its variable-length codes. For frames of one slice in the styles kCamera and kAvs1.
std::vector<std::vector<uint8_t>> WriteAvs1(const SvacScript& script);

}  // namespace tessel::test
