// What travels with a decoded block of sound.
#pragma once

#include <cstdint>

namespace tessel {

struct AudioBlockFormat {
  uint16_t format_tag = 1;  // linear PCM
  uint16_t channels = 0;
  uint32_t sample_rate = 0;
  uint32_t bytes_per_second = 0;
  uint16_t block_align = 0;  // bytes of one sample of all channels
  uint16_t bits_per_sample = 0;
  uint16_t byte_count = 0;  // PCM bytes of this block
  uint32_t stamp_ms = 0;
};

}  // namespace tessel
