// Generates pictures whose blocks use all parts of the entropy code.
#pragma once

#include <random>

#include "codec/common/scans.h"
#include "support/jpeg_writer.h"

namespace tessel::test {

// Returns random levels for a block. Some blocks have only a DC level, some have long runs of zeros and some are full.
// A few levels are large.
inline JpegLevels NoiseLevels(int component, int x, int y) {
  std::mt19937 random(component << 20 | y << 10 | x);
  const auto within = [&](int max) { return static_cast<int16_t>(static_cast<int>(random() % (2 * max + 1)) - max); };
  JpegLevels levels{within(100)};
  if (y % 5 > 2) return levels;
  const uint32_t one_in = std::array{1, 4, 30}[random() % 3];
  for (int k = 1; k < 64; ++k) {
    if (random() % one_in == 0) levels[kZigzag[k]] = within(random() % 16 == 0 ? 70 : 5);
  }
  return levels;
}

inline std::vector<uint8_t> NoiseJpeg(const JpegForm& form) { return WriteJpeg(form, NoiseLevels); }

}  // namespace tessel::test
