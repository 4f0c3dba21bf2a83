// NAL units of H.265 byte streams.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "core/bytes/byte_reader.h"

namespace tessel {

// nal_unit_type (H.265 table 7-1), as far as the front tells them apart.
enum NalType : uint32_t {
  kNalRaslN = 8,
  kNalRaslR = 9,
  kNalBlaFirst = 16,
  kNalBlaLast = 18,
  kNalCra = 21,
  kNalReservedIrapLast = 23,
  kNalSps = 33,
  kNalPps = 34,
  kNalEndOfSequence = 36,
  kNalEndOfBitstream = 37,
};

// Finds the next NAL unit. Returns its length, start code included, and 0 when there is none. A zero byte before
// 00 00 01 belongs to the start code.
size_t HEVCDEC_FindNalUnit(ByteSpan buf, size_t* offset, uint32_t* nal_type);

// A found unit from its header on, without start code and trailing zeros.
ByteSpan NalPayload(ByteSpan unit);
inline int NalLayer(ByteSpan payload) { return (payload[0] & 1) << 5 | payload[1] >> 3; }  // two bytes at least

// Removes the 3 of each 00 00 03 in place; returns how many bytes that saved at the end.
size_t HEVCDEC_RemoveEmulationBytes(std::span<uint8_t> buf);

}  // namespace tessel
