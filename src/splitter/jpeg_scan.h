// Finds the compressed data of a JPEG picture.
#pragma once

#include <cstddef>
#include <optional>

#include "base/bytes/byte_reader.h"

namespace tessel {

// Returns the offset of the data after the first scan header, or nothing if there is no such data.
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
