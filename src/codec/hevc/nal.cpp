#include "codec/hevc/nal.h"

#include "base/bytes/annex_b.h"

namespace tessel {
namespace {

// Where the start code of the unit at `header` begins: a zero byte before 00 00 01 belongs to it.
size_t StartCodeOf(ByteSpan buf, size_t header) {
  return header >= 4 && buf[header - 4] == 0 ? header - 4 : header - 3;
}

}  // namespace

size_t HEVCDEC_FindNalUnit(ByteSpan buf, size_t* offset, uint32_t* nal_type) {
  const size_t header = FindNal(buf);
  if (header >= buf.size()) return 0;
  const size_t start = StartCodeOf(buf, header);
  if (buf.size() - start < 5) return 0;
  *offset = start;
  *nal_type = HevcNalType(buf[header]);
  const size_t next = FindNal(buf, header);
  return (next < buf.size() ? StartCodeOf(buf, next) : buf.size()) - start;
}

ByteSpan NalPayload(ByteSpan unit) {
  unit = unit.subspan(unit[2] == 0 ? 4 : 3);
  while (!unit.empty() && unit.back() == 0) unit = unit.first(unit.size() - 1);
  return unit;
}

BitReader HEVCDEC_InitNalBitReader(ByteSpan unit) { return BitReader(NalPayload(unit), BitReader::kSkipEmulation); }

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
