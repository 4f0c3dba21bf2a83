// Converts spectra to sound, with the inverse transform, windows and overlap of ISO/IEC 14496-3, 4.6.11.
#pragma once

#include <cstdint>

#include "decoder/audio/aac/channel.h"

namespace tessel::aac {

// What a block contributes to the samples of the next one.
struct Overlap {
  int32_t samples[kBlockSamples / 2] = {};
  WindowSequence sequence = kOnlyLong;
  bool kaiser = false;
};

// Writes 1024 samples, `stride` apart.
void Synthesise(const Channel& channel, Overlap* overlap, int16_t* out, int stride);

}  // namespace tessel::aac
