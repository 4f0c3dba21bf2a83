// Finds the compressed data of a JPEG picture.
#pragma once

#include <cstddef>
#include <optional>

#include "base/bytes/byte_reader.h"

namespace tessel {

// Offset after the header of the first scan: marker FF DA, then a length that counts itself. Empty when the picture
// has none or nothing lies after it.
inline std::optional<size_t> FindJpegScan(ByteSpan picture) {
  for (size_t at = 0; at + 4 <= picture.size(); ++at) {
    if (picture[at] != 0xFF || picture[at + 1] != 0xDA) continue;
    const size_t scan = at + 2 + LoadBe16(&picture[at + 2]);
    if (scan < picture.size()) return scan;
    return {};
  }
  return {};
}

}  // namespace tessel
