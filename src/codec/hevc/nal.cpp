#include "codec/hevc/nal.h"

#include <algorithm>

#include "base/bytes/annex_b.h"

namespace tessel {

ByteSpan HEVCDEC_FindNalUnit(ByteSpan& rest) {
  const size_t header = FindNal(rest);
  if (header >= rest.size()) return {};
  const size_t next = FindNal(rest, header), end = next == kNoStartCode ? rest.size() : next - 3;
  ByteSpan unit = rest.subspan(header, std::max<size_t>(end - header, 1));
  while (unit.size() > 1 && unit.back() == 0) unit = unit.first(unit.size() - 1);
  rest = rest.subspan(end);
  return unit;
}

NalHeader ReadNalHeader(BitReader& nal) {
  return {.forbidden = nal.Flag(), .type = nal.Bits(6), .layer = nal.Bits(6), .temporal_id_plus1 = nal.Bits(3)};
}

size_t HEVCDEC_RemoveEmulationBytes(std::span<uint8_t> buf) {
  size_t kept = 0;
  int zeros = 0;
  for (const uint8_t byte : buf) {
    if (zeros == 2 && byte == 3) {
      zeros = 0;
      continue;
    }
    zeros = byte == 0 ? zeros + 1 : 0;
    buf[kept++] = byte;
  }
  return buf.size() - kept;
}

}  // namespace tessel
