// Finds the frames of an AAC stream that may be cut and damaged anywhere.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/bytes/byte_reader.h"

namespace tessel {

// Every few thousand bytes of a frame look like a header. One is believed when it repeats what the stream's headers
// have said, or when a second one agrees with it.
class AdtsStream {
 public:
  // Moves `bytes` to the next frame and answers its length. 0: no whole one is there, and `bytes` are left with what
  // may be the beginning of one. A stream with one header for all (ADIF) is a single frame.
  size_t FindFrame(ByteSpan* bytes);
  // Whether the bytes begin with a header of the stream: they do not go on with a frame that was cut.
  bool BeginsFrame(ByteSpan bytes) const;

 private:
  size_t FindNextHeader(ByteSpan bytes, size_t end) const;

  uint32_t header_ = 0;   // what every header of the stream repeats; 0: none was seen yet
  uint32_t doubted_ = 0;  // the same of the last one in front that was not believed
};

}  // namespace tessel
