// Describes a decoded block of sound.
#pragma once

#include <cstdint>

namespace tessel {

struct AudioBlockFormat {
  uint16_t format_tag = 1;  // linear PCM
  uint16_t channels = 0;
  uint32_t sample_rate = 0;
  uint32_t bytes_per_second = 0;
  uint16_t block_align = 0;  // bytes for one sample of each channel
  uint16_t bits_per_sample = 0;
  uint16_t byte_count = 0;  // size of this block's PCM data
  uint32_t stamp_ms = 0;
};

}  // namespace tessel
