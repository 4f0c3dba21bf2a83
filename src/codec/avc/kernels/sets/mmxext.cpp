// The MMXEXT set. All but one of its kernels process one 4x4 block per step. Like the MMX set, it uses the 128-bit
// registers.
#ifdef __x86_64__

#include "codec/avc/kernels/residual.h"
#include "codec/avc/kernels/sets/sets.h"

namespace tessel {
namespace {

void QuadByBlocks(uint8_t* dst, ptrdiff_t step, int16_t* coef, const int16_t* flat) {
  for (int y = 0; y < 2; ++y) {
    for (int x = 0; x < 2; ++x) Add4x4<Flat>(dst + 4 * (y * step + x), step, coef + y * kBlockRow + x * kBlock, flat);
  }
}

}  // namespace

void AvcInstallMmxExt(AvcKernels& kernels) {
  AvcDspTable& dsp = kernels.dsp;
  Kernel AvcIdct4x4Add_MMXEXT{dsp.AvcIdct4x4Add, Add4x4<Flat>};
  Kernel AvcIdct4x4AddScaled_MMXEXT{dsp.AvcIdct4x4AddScaled, Add4x4<Scaled>};
  Kernel AvcIdct4x4AddQuad_MMXEXT{dsp.AvcIdct4x4AddQuad, QuadByBlocks};
  // No later set replaces this kernel, so newer processors use it too. It therefore processes two blocks per step.
  Kernel AvcIdct4x4AddQuadScaled_MMXEXT{dsp.AvcIdct4x4AddQuadScaled, AddQuad<Scaled>};
}

}  // namespace tessel
#endif
