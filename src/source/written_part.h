// Finds the part of a file that has been written. Recorders reserve the size of their files in advance, so there may be
// many gigabytes of zeros after that part.
#pragma once

#include <algorithm>
#include <cstdint>

#include "base/bytes/byte_reader.h"
#include "base/os/file.h"

namespace tessel {

inline bool IsZero(ByteSpan bytes) {
  return std::ranges::all_of(bytes, [](uint8_t byte) { return byte == 0; });
}

// Whether the file seems to contain only zeros from `offset` on. Reads only a few blocks, so it may miss data.
bool IsEmptyFrom(SysFile* file, uint64_t offset);
// Returns the size of a file that is full, and otherwise an offset slightly after the last written byte. Reads only a
// few blocks, so it may miss data after a long hole.
uint64_t FindWrittenEnd(SysFile* file);

}  // namespace tessel
