// The MMXEXT set: one 4x4 block a step, in the 128-bit registers like the MMX set.
#ifdef __x86_64__

#include "codec/avc/kernels/residual.h"
#include "codec/avc/kernels/sets/sets.h"

namespace tessel {
namespace {

void QuadByBlocks(uint8_t* dst, ptrdiff_t step, int16_t* coef, const int16_t* flat) {
  for (int y = 0; y < 2; ++y) {
    for (int x = 0; x < 2; ++x) Idct4x4Add(dst + 4 * (y * step + x), step, coef + y * kBlockRow + x * kBlock, flat);
  }
}

constexpr auto AvcIdct4x4Add_MMXEXT = &Idct4x4Add;
constexpr auto AvcIdct4x4AddScaled_MMXEXT = &Idct4x4AddScaled;
constexpr auto AvcIdct4x4AddQuad_MMXEXT = &QuadByBlocks;
constexpr auto AvcIdct4x4AddQuadScaled_MMXEXT = &Idct4x4AddQuadScaled;  // two a step: no later set replaces it

}  // namespace

void AvcInstallMmxExt(AvcKernels& kernels) {
  kernels.dsp.AvcIdct4x4Add = AvcIdct4x4Add_MMXEXT;
  kernels.dsp.AvcIdct4x4AddScaled = AvcIdct4x4AddScaled_MMXEXT;
  kernels.dsp.AvcIdct4x4AddQuad = AvcIdct4x4AddQuad_MMXEXT;
  kernels.dsp.AvcIdct4x4AddQuadScaled = AvcIdct4x4AddQuadScaled_MMXEXT;
}

}  // namespace tessel
#endif
