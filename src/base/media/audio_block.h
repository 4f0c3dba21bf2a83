// What travels with a decoded block of sound.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tessel {

// The first 18 bytes are what a sound device is opened with.
struct AudioBlockFormat {
  uint16_t format_tag = 1;  // linear PCM
  uint16_t channels = 0;
  uint32_t sample_rate = 0;
  uint32_t bytes_per_second = 0;
  uint16_t block_align = 0;  // bytes of one sample of all channels
  uint16_t bits_per_sample = 0;
  uint16_t byte_count = 0;  // PCM bytes of this block
  uint16_t reserved = 0;
  uint32_t stamp_ms = 0;
};
static_assert(offsetof(AudioBlockFormat, byte_count) == 16 && sizeof(AudioBlockFormat) == 24);

}  // namespace tessel
