// Reads the syntax elements of slices with arithmetic coding. The functions record what later elements need to select
// their contexts: the last QP change in the decoder, everything else in the macroblock's SvacMbArithInfo. After an
// invalid code, they set `failed` in the engine and return a harmless value.
#pragma once

#include "codec/svac/svac_decoder.h"

namespace tessel {

// The coefficients of a block in the order in which they are coded, which begins with the last one in scan order.
struct SvacLevelRuns {
  static constexpr int kMaxCount = 65;  // one more than any block has room for

  int count = 0;
  int16_t level[kMaxCount];
  uint8_t runStep[kMaxCount];  // 1 + the number of zeros before the coefficient

  void Add(uint32_t magnitude, bool negative, uint32_t run_step) {
    level[count] = static_cast<int16_t>(negative ? 0 - magnitude : magnitude);
    runStep[count++] = static_cast<uint8_t>(run_step);
  }
};

bool SVACDEC_AeMbSkip(SvacDecoder& d);
inline bool SVACDEC_AeEndOfSlice(SvacDecoder& d) { return d.arith.Decide(kSvacEndOfSliceContext); }
uint32_t SVACDEC_AeMbType(SvacDecoder& d);
bool SVACDEC_AeBaseModeFlag(SvacDecoder& d);
bool SVACDEC_AePrevIntraPredFlag(SvacDecoder& d);
uint32_t SVACDEC_AeRemIntraPredMode(SvacDecoder& d);
uint32_t SVACDEC_AeIntraChromaPredMode(SvacDecoder& d);
uint32_t SVACDEC_AeCbp(SvacDecoder& d);  // records nothing, since it also reads the patterns of 4x4 blocks
int SVACDEC_AeMbQpDelta(SvacDecoder& d);
// In the next two functions, `blocks` has a bit for each 8x8 block of the partition.
int SVACDEC_AeRefIdx(SvacDecoder& d, uint32_t blocks);
int SVACDEC_AeMvd(SvacDecoder& d, int component, uint32_t blocks);
// Reads all pairs of level and run in a block of `size` coefficients.
bool SVACDEC_AeCoeffLevelRun(SvacDecoder& d, bool chroma, int size, SvacLevelRuns& pairs);

}  // namespace tessel
