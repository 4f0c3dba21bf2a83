// The MMX set: 4 samples a step. It works in the low half of the 128-bit registers, so no code needs EMMS.
#ifdef __x86_64__

#include "codec/avc/kernels/luma_mc.h"
#include "codec/avc/kernels/sets/sets.h"
#include "codec/avc/kernels/weighting.h"
#include "codec/common/paired_chroma.h"

namespace tessel {
namespace {

// A block whose rows have `Bytes`, by a kernel for rows of 4.
template <int Bytes, AvcMcFn Strip>
void InStrips(const uint8_t* src, uint8_t* dst, ptrdiff_t src_step, ptrdiff_t dst_step, AvcMv mv) {
  for (int x = 0; x < Bytes; x += kHalfRegister) Strip(src + x, dst + x, src_step, dst_step, mv);
}

constexpr auto AvcLumaMc16x16Put_MMX = &InStrips<16, LumaMc<4, 16, Store::Put>>;
constexpr auto AvcLumaMc16x16Avg_MMX = &InStrips<16, LumaMc<4, 16, Store::Avg>>;
constexpr auto AvcLumaMc16x8Put_MMX = &InStrips<16, LumaMc<4, 8, Store::Put>>;
constexpr auto AvcLumaMc16x8Avg_MMX = &InStrips<16, LumaMc<4, 8, Store::Avg>>;
constexpr auto AvcLumaMc8x16Put_MMX = &InStrips<8, LumaMc<4, 16, Store::Put>>;
constexpr auto AvcLumaMc8x16Avg_MMX = &InStrips<8, LumaMc<4, 16, Store::Avg>>;
constexpr auto AvcLumaMc8x8Put_MMX = &InStrips<8, LumaMc<4, 8, Store::Put>>;
constexpr auto AvcLumaMc8x8Avg_MMX = &InStrips<8, LumaMc<4, 8, Store::Avg>>;
constexpr auto AvcLumaMc4x4Put_MMX = &LumaMc<4, 4, Store::Put>;
constexpr auto AvcLumaMc4x4Avg_MMX = &LumaMc<4, 4, Store::Avg>;

constexpr auto AvcChromaMc8x8Put_MMX = &InStrips<16, ChromaMc<2, 8, Store::Put, AvcMv>>;
constexpr auto AvcChromaMc8x8Avg_MMX = &InStrips<16, ChromaMc<2, 8, Store::Avg, AvcMv>>;
constexpr auto AvcChromaMc8x4Put_MMX = &InStrips<16, ChromaMc<2, 4, Store::Put, AvcMv>>;
constexpr auto AvcChromaMc8x4Avg_MMX = &InStrips<16, ChromaMc<2, 4, Store::Avg, AvcMv>>;
constexpr auto AvcChromaMc4x8Put_MMX = &InStrips<8, ChromaMc<2, 8, Store::Put, AvcMv>>;
constexpr auto AvcChromaMc4x8Avg_MMX = &InStrips<8, ChromaMc<2, 8, Store::Avg, AvcMv>>;
constexpr auto AvcChromaMc4x4Put_MMX = &InStrips<8, ChromaMc<2, 4, Store::Put, AvcMv>>;
constexpr auto AvcChromaMc4x4Avg_MMX = &InStrips<8, ChromaMc<2, 4, Store::Avg, AvcMv>>;

constexpr auto AvcWeightLuma4x4_MMX = &Weight<kLuma, 4, 4>;
constexpr auto AvcWeightChroma2x2_MMX = &Weight<kChroma, 2, 2>;
constexpr auto AvcBiWeightLuma4x4_MMX = &BiWeight<kLuma, 4, 4>;
constexpr auto AvcBiWeightChroma2x2_MMX = &BiWeight<kChroma, 2, 2>;

}  // namespace

void AvcInstallMmx(AvcKernels& kernels) {
  kernels.dsp.AvcLumaMc16x16Put = AvcLumaMc16x16Put_MMX;
  kernels.dsp.AvcLumaMc16x16Avg = AvcLumaMc16x16Avg_MMX;
  kernels.dsp.AvcLumaMc16x8Put = AvcLumaMc16x8Put_MMX;
  kernels.dsp.AvcLumaMc16x8Avg = AvcLumaMc16x8Avg_MMX;
  kernels.dsp.AvcLumaMc8x16Put = AvcLumaMc8x16Put_MMX;
  kernels.dsp.AvcLumaMc8x16Avg = AvcLumaMc8x16Avg_MMX;
  kernels.dsp.AvcLumaMc8x8Put = AvcLumaMc8x8Put_MMX;
  kernels.dsp.AvcLumaMc8x8Avg = AvcLumaMc8x8Avg_MMX;
  kernels.dsp.AvcLumaMc4x4Put = AvcLumaMc4x4Put_MMX;
  kernels.dsp.AvcLumaMc4x4Avg = AvcLumaMc4x4Avg_MMX;
  kernels.dsp.AvcChromaMc8x8Put = AvcChromaMc8x8Put_MMX;
  kernels.dsp.AvcChromaMc8x8Avg = AvcChromaMc8x8Avg_MMX;
  kernels.dsp.AvcChromaMc8x4Put = AvcChromaMc8x4Put_MMX;
  kernels.dsp.AvcChromaMc8x4Avg = AvcChromaMc8x4Avg_MMX;
  kernels.dsp.AvcChromaMc4x8Put = AvcChromaMc4x8Put_MMX;
  kernels.dsp.AvcChromaMc4x8Avg = AvcChromaMc4x8Avg_MMX;
  kernels.dsp.AvcChromaMc4x4Put = AvcChromaMc4x4Put_MMX;
  kernels.dsp.AvcChromaMc4x4Avg = AvcChromaMc4x4Avg_MMX;
  kernels.dsp.AvcWeightLuma4x4 = AvcWeightLuma4x4_MMX;
  kernels.dsp.AvcWeightChroma2x2 = AvcWeightChroma2x2_MMX;
  kernels.dsp.AvcBiWeightLuma4x4 = AvcBiWeightLuma4x4_MMX;
  kernels.dsp.AvcBiWeightChroma2x2 = AvcBiWeightChroma2x2_MMX;
}

}  // namespace tessel
#endif
