// Some recorders hide a block of data in their I pictures. It consists of a name of 4 bytes, the length of the payload
// in 16 bits, and the payload.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "base/bytes/byte_reader.h"

namespace tessel {

inline constexpr size_t kWatermarkNameSize = 4, kWatermarkHeaderSize = kWatermarkNameSize + 2;

// Returns the four bits that are hidden in 16 values: the exclusive or of the indices of all odd values.
inline uint8_t Syndrome(const int16_t* values) {
  uint16_t syndrome = 0;
  for (uint16_t place = 0; place < 16; ++place) syndrome ^= static_cast<uint16_t>((values[place] & 1) * place);
  return static_cast<uint8_t>(syndrome);
}

inline bool BeginsWithWatermark(ByteSpan bytes) {
  const auto named = [&](const char* name) { return std::memcmp(bytes.data(), name, kWatermarkNameSize) == 0; };
  return bytes.size() >= kWatermarkHeaderSize && (named("ZWMI") || named("NWMI"));
}

// Returns the block at the beginning of the collected bytes, including its header. Returns nothing if there is no block
// or if it is truncated.
inline ByteSpan FindWatermarkBlock(ByteSpan collected) {
  if (!BeginsWithWatermark(collected)) return {};
  const size_t size = kWatermarkHeaderSize + LoadLe16(&collected[kWatermarkNameSize]);
  return collected.first(size <= collected.size() ? size : 0);
}

// Returns the payload of the block at the beginning of the collected bytes, without the block's header.
inline ByteSpan WatermarkPayload(ByteSpan collected) {
  const ByteSpan block = FindWatermarkBlock(collected);
  return block.empty() ? block : block.subspan(kWatermarkHeaderSize);
}

}  // namespace tessel
