#include "codec/avc/core/avc_bits.h"

#include <algorithm>
#include <iterator>

#include "base/bytes/annex_b.h"
#include "codec/common/avc_tables.h"

namespace tessel {
namespace {

constexpr size_t kStartCodeSize = 3;

}  // namespace

AvcNalUnit AVCDEC_FindStartCode(ByteSpan stream, size_t& at) {
  const size_t header = FindNal(stream, at);
  at = stream.size();
  if (header >= stream.size()) return {};
  if (const size_t next = FindNal(stream, header); next != kNoStartCode) at = next - kStartCodeSize;
  const size_t payload = header + 1;
  size_t end = std::max(at, payload);
  while (end > payload && stream[end - 1] == 0) --end;  // trailing_zero_8bits, zero_byte
  return {payload, end - payload, static_cast<uint8_t>(stream[header] >> 5 & 3),
          static_cast<uint8_t>(AvcNalType(stream[header]))};
}

int AVCDEC_ReadMe(AvcBitReader& bits, bool intra_nxn) {
  const uint32_t code = AVCDEC_ReadUe(bits);
  return code < std::size(kCodedBlockPattern) ? kCodedBlockPattern[code][intra_nxn ? 0 : 1] : -1;
}

}  // namespace tessel
