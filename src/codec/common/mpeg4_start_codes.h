// Splits an MPEG-4 stream into units, each of which extends from its start code to the next one.
#pragma once

#include <cstdint>

#include "base/bytes/annex_b.h"

namespace tessel {

enum Mpeg4StartCode : uint8_t { kMpeg4GroupCode = 0xB3, kMpeg4VisualObjectCode = 0xB5, kMpeg4VopCode = 0xB6 };

struct Mpeg4Unit {
  static constexpr size_t kStartCodeSize = 4;

  ByteSpan bytes;  // includes the start code; empty if there is no unit

  explicit operator bool() const { return !bytes.empty(); }
  uint8_t code() const { return bytes[kStartCodeSize - 1]; }
  bool is_layer() const { return code() >> 4 == 2; }
  ByteSpan payload() const { return bytes.subspan(kStartCodeSize); }
};

// Returns the first unit in `rest`, and removes everything up to its end from `rest`.
inline Mpeg4Unit Mpeg4FindStartCodeUnit(ByteSpan& rest) {
  const size_t code = FindNal(rest);
  if (code >= rest.size()) return {};
  const size_t next = FindNal(rest, code + 1), end = next < rest.size() ? next - 3 : rest.size();
  const Mpeg4Unit unit{rest.subspan(code - 3, end - (code - 3))};
  rest = rest.subspan(end);
  return unit;
}

}  // namespace tessel
