// The division of a spectrum into bands, which depends on the sample rate of the stream.
#pragma once

#include <cstdint>
#include <span>

namespace tessel::aac {

struct Rate {
  uint32_t hz;
  std::span<const uint16_t> long_offsets;  // where each band begins, and the end of the last one
  std::span<const uint16_t> short_offsets;
  uint8_t prediction_bands;
  uint8_t tns_long_bands;  // the number of bands in which temporal noise shaping is allowed
  uint8_t tns_short_bands;
};

inline constexpr int kRates = 12;
extern const Rate kRateTable[kRates];  // indexed by the sampling_frequency_index of a stream

}  // namespace tessel::aac
