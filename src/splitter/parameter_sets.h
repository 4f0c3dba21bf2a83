// Remembers the parameter sets of a stream, the headers without which no picture can be decoded. Some cameras send them
// only once, with the first picture.
#pragma once

#include <array>
#include <vector>

#include "base/bytes/byte_reader.h"
#include "base/media/ids.h"

namespace tessel {

class ParameterSets {
 public:
  struct Missing {
    std::vector<uint8_t> bytes{};  // empty if the key frame needs nothing
    size_t place = 0;              // where in the key frame the bytes must be inserted
  };
  // Must be called for every key frame. If it lacks parameter sets of some kind that were sent earlier, returns the
  // current sets of all kinds.
  Missing Take(CodecId codec, ByteSpan key_frame);

 private:
  CodecId codec_ = kCodecNone;
  std::array<std::vector<uint8_t>, 3> sets_;  // the last ones of each kind, with start codes
};

}  // namespace tessel
