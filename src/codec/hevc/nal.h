// Finds NAL units in H.265 byte streams, and reads their headers.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "base/bytes/annex_b.h"
#include "base/bytes/bit_reader.h"
#include "base/bytes/byte_reader.h"

namespace tessel {

// Removes the next NAL unit from the start of `rest` and returns it, without its start code and trailing zeros. Returns
// an empty span if there is none.
ByteSpan HEVCDEC_FindNalUnit(ByteSpan& rest);

inline constexpr size_t kNalHeaderBytes = 2;

struct NalHeader {  // H.265 7.3.1.2
  bool forbidden = false;
  uint32_t type = 0;
  uint32_t layer = 0;
  uint32_t temporal_id_plus1 = 0;
};
NalHeader ReadNalHeader(BitReader& nal);

// Removes emulation prevention in place, that is, the 3 of each 00 00 03. Returns the number of bytes removed.
size_t HEVCDEC_RemoveEmulationBytes(std::span<uint8_t> buf);

}  // namespace tessel
