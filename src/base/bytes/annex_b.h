// NAL units between start codes (H.264 and H.265, annex B).
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "base/bytes/byte_reader.h"

namespace tessel {

inline constexpr size_t kNoStartCode = SIZE_MAX;

// Offset after the next 00 00 01 whose first byte lies at or after `from`.
inline size_t FindNal(ByteSpan bytes, size_t from = 0) {
  for (size_t at = from + 2; at < bytes.size(); ++at) {
    const void* one = std::memchr(bytes.data() + at, 1, bytes.size() - at);
    if (!one) break;
    at = static_cast<size_t>(static_cast<const uint8_t*>(one) - bytes.data());
    if (bytes[at - 1] == 0 && bytes[at - 2] == 0) return at + 1;
  }
  return kNoStartCode;
}

// The same for the four-byte form, 00 00 00 01. Cameras put it in front of every unit, and encryption counts on it.
inline size_t FindNal4(ByteSpan bytes, size_t from = 0) {
  for (size_t nal = FindNal(bytes, from + 1); nal != kNoStartCode; nal = FindNal(bytes, nal)) {
    if (bytes[nal - 4] == 0) return nal;
  }
  return kNoStartCode;
}

constexpr uint32_t AvcNalType(uint8_t header) { return header & 0x1F; }
constexpr uint32_t HevcNalType(uint8_t header) { return header >> 1 & 0x3F; }
constexpr bool IsAvcSlice(uint32_t type) { return type == 1 || type == 5; }
constexpr bool IsHevcSlice(uint32_t type) { return type < 10 || (type >= 16 && type <= 21); }

}  // namespace tessel
