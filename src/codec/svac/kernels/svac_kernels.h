// The pixel kernels of the SVAC decoder. They keep no state and don't check their arguments. Except for the edge
// filters, they write only to their own block of the picture. The portable set and the SSE2 set return the same samples
// for every input. Chroma is a plane of Cb, Cr pairs.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace tessel {

// A motion vector, in quarters of a luma sample or eighths of a chroma sample.
struct SvacVector {
  int16_t x = 0, y = 0;

  bool zero() const { return (x | y) == 0; }
  // Adds a difference. The result wraps around at 16 bits.
  void Add(uint32_t dx, uint32_t dy) {
    x = static_cast<int16_t>(x + dx);
    y = static_cast<int16_t>(y + dy);
  }
};

// Streams use only the first five luma modes and the first four chroma modes. The others replace DC if neighbours are
// missing.
enum SvacLumaMode {
  kSvacLumaVertical,
  kSvacLumaHorizontal,
  kSvacLumaDc,
  kSvacLumaDownLeft,
  kSvacLumaDownRight,
  kSvacLumaDcLeft,
  kSvacLumaDcTop,
  kSvacLumaGrey,
};
enum SvacChromaMode {
  kSvacChromaDc,
  kSvacChromaHorizontal,
  kSvacChromaVertical,
  kSvacChromaPlane,
  kSvacChromaDcLeft,
  kSvacChromaDcTop,
  kSvacChromaGrey,
};

// Predicts a luma block. `src` is the position in the reference, rounded down to whole samples. Also reads up to two
// rows and columns before the block, and up to three after it.
using SvacLumaMc = void (*)(uint8_t* dst, const uint8_t* src, ptrdiff_t stride);
// Predicts a chroma block. Only the fraction of `mv` is used. Also reads one more row and one more column of pairs.
using SvacChromaMc = void (*)(const uint8_t* src, uint8_t* dst, ptrdiff_t stride, SvacVector mv);
// Predicts an NxN block from the edges above it and to its left. Both edges begin with the corner sample. In luma, it
// is followed by 2N samples and then by the last of them again; 18 bytes must be readable even if N is 4. In chroma, it
// is followed by nine pairs.
using SvacIntraPredictor = void (*)(uint8_t* dst, const uint8_t* top, const uint8_t* left, ptrdiff_t stride);
// Filters the 16 lines across an edge. `pix` is the first sample after the edge. bs0 and bs1 are the strengths of the
// edge's halves; a bs0 of 3 selects the strong filter for both. Reads four samples on each side.
using SvacEdgeFilter = void (*)(uint8_t* pix, ptrdiff_t stride, int alpha, int beta, int index_a, int bs0, int bs1,
                                int bit_depth);

struct SvacKernelTable {
  std::array<SvacLumaMc, 16> lumaPut8, lumaAvg8, lumaPut16, lumaAvg16;  // by fraction: x + 4 * y
  SvacChromaMc chromaPut8, chromaAvg8, chromaPut4, chromaAvg4;

  std::array<SvacIntraPredictor, 8> intraPred4x4, intraPred8x8;  // by SvacLumaMode
  std::array<SvacIntraPredictor, 7> intraPredChroma;             // by SvacChromaMode

  // The inverse transforms. Coefficients are stored row by row, and all 64 are set to zero afterwards. Sums may wrap
  // around.
  void (*idct8x8Add)(uint8_t* dst, int32_t* coef, ptrdiff_t stride);
  void (*idct4x4Add)(uint8_t* dst, int32_t* coef, ptrdiff_t stride);
  void (*idct8x8ToResidual)(int16_t* out, int32_t* coef, ptrdiff_t stride);
  // Adds a residual of 64 values for Cb and 64 for Cr, and sets it to zero.
  void (*chromaResidualAdd)(int16_t* residual, uint8_t* dst, ptrdiff_t stride);

  SvacEdgeFilter deblockLumaV, deblockLumaH, deblockChromaV, deblockChromaH;
};

// Returns the CpuFeature bits of this machine, up to SSE2.
uint32_t SVACDEC_GetCpuFeatures();
// Returns the best kernels for these CpuFeature bits.
SvacKernelTable SvacKernelsFor(uint32_t cpu_features);
SvacKernelTable SvacPortableKernels();  // for processors without SSE2
// Returns the kernels for this processor, which are chosen at the first call.
const SvacKernelTable& SVACDEC_InitCpuKernels();

}  // namespace tessel
