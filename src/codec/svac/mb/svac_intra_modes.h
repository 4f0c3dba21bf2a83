// Reads the prediction modes of an intra macroblock.
#pragma once

#include "codec/svac/svac_decoder.h"

namespace tessel {

// The position of a block in its macroblock, in luma samples.
struct SvacBlockPlace {
  int x, y;
};

// Returns the position of an 8x8 or 4x4 block, given its number in decoding order. 4x4 blocks are decoded quarter by
// quarter.
constexpr SvacBlockPlace SvacPlaceOfBlock(int size, int block) {
  return {size * ((block & 1) | (block >> 1 & 2)), size * ((block >> 1 & 1) | (block >> 2 & 2))};
}

struct SvacIntraModes {
  int8_t luma[4][4];  // by row and column of 4x4 blocks
  int8_t chroma = 0;
};

// Reads the modes of a macroblock, and saves them for its neighbours. If `from_base` is true, no modes are coded and
// the predicted ones are used.
bool SvacReadIntraModes(SvacDecoder& d, SvacMbType type, bool from_base, SvacIntraModes& modes);
// Adapts the modes to missing neighbours, by replacing DC with a variant that does not need them. Returns false if
// another mode needs a missing neighbour.
bool SVACDEC_MapIntraModes(const SvacDecoder& d, SvacIntraModes& modes);

}  // namespace tessel
