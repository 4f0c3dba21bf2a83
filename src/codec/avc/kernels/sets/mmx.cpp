// The MMX set, which processes 4 samples per step. It uses the lower half of the 128-bit registers instead of the MMX
// registers, so no code needs EMMS.
#ifdef __x86_64__

#include "codec/avc/kernels/luma_mc.h"
#include "codec/avc/kernels/sets/sets.h"
#include "codec/avc/kernels/weighting.h"
#include "codec/common/paired_chroma.h"

namespace tessel {
namespace {

// Predicts a block with rows of `Bytes` bytes, using a kernel for rows of 4 bytes.
template <int Bytes, AvcMcFn Strip>
void InStrips(const uint8_t* src, uint8_t* dst, ptrdiff_t src_step, ptrdiff_t dst_step, AvcMv mv) {
  for (int x = 0; x < Bytes; x += kHalfRegister) Strip(src + x, dst + x, src_step, dst_step, mv);
}

}  // namespace

void AvcInstallMmx(AvcKernels& kernels) {
  AvcDspTable& dsp = kernels.dsp;
  Kernel AvcLumaMc16x16Put_MMX{dsp.AvcLumaMc16x16Put, InStrips<16, LumaMc<4, 16, Store::Put>>};
  Kernel AvcLumaMc16x16Avg_MMX{dsp.AvcLumaMc16x16Avg, InStrips<16, LumaMc<4, 16, Store::Avg>>};
  Kernel AvcLumaMc16x8Put_MMX{dsp.AvcLumaMc16x8Put, InStrips<16, LumaMc<4, 8, Store::Put>>};
  Kernel AvcLumaMc16x8Avg_MMX{dsp.AvcLumaMc16x8Avg, InStrips<16, LumaMc<4, 8, Store::Avg>>};
  Kernel AvcLumaMc8x16Put_MMX{dsp.AvcLumaMc8x16Put, InStrips<8, LumaMc<4, 16, Store::Put>>};
  Kernel AvcLumaMc8x16Avg_MMX{dsp.AvcLumaMc8x16Avg, InStrips<8, LumaMc<4, 16, Store::Avg>>};
  Kernel AvcLumaMc8x8Put_MMX{dsp.AvcLumaMc8x8Put, InStrips<8, LumaMc<4, 8, Store::Put>>};
  Kernel AvcLumaMc8x8Avg_MMX{dsp.AvcLumaMc8x8Avg, InStrips<8, LumaMc<4, 8, Store::Avg>>};
  Kernel AvcLumaMc4x4Put_MMX{dsp.AvcLumaMc4x4Put, LumaMc<4, 4, Store::Put>};
  Kernel AvcLumaMc4x4Avg_MMX{dsp.AvcLumaMc4x4Avg, LumaMc<4, 4, Store::Avg>};

  Kernel AvcChromaMc8x8Put_MMX{dsp.AvcChromaMc8x8Put, InStrips<16, ChromaMc<2, 8, Store::Put>>};
  Kernel AvcChromaMc8x8Avg_MMX{dsp.AvcChromaMc8x8Avg, InStrips<16, ChromaMc<2, 8, Store::Avg>>};
  Kernel AvcChromaMc8x4Put_MMX{dsp.AvcChromaMc8x4Put, InStrips<16, ChromaMc<2, 4, Store::Put>>};
  Kernel AvcChromaMc8x4Avg_MMX{dsp.AvcChromaMc8x4Avg, InStrips<16, ChromaMc<2, 4, Store::Avg>>};
  Kernel AvcChromaMc4x8Put_MMX{dsp.AvcChromaMc4x8Put, InStrips<8, ChromaMc<2, 8, Store::Put>>};
  Kernel AvcChromaMc4x8Avg_MMX{dsp.AvcChromaMc4x8Avg, InStrips<8, ChromaMc<2, 8, Store::Avg>>};
  Kernel AvcChromaMc4x4Put_MMX{dsp.AvcChromaMc4x4Put, InStrips<8, ChromaMc<2, 4, Store::Put>>};
  Kernel AvcChromaMc4x4Avg_MMX{dsp.AvcChromaMc4x4Avg, InStrips<8, ChromaMc<2, 4, Store::Avg>>};

  Kernel AvcWeightLuma4x4_MMX{dsp.AvcWeightLuma4x4, Weight<kLuma, 4, 4>};
  Kernel AvcWeightChroma2x2_MMX{dsp.AvcWeightChroma2x2, Weight<kChroma, 2, 2>};
  Kernel AvcBiWeightLuma4x4_MMX{dsp.AvcBiWeightLuma4x4, BiWeight<kLuma, 4, 4>};
  Kernel AvcBiWeightChroma2x2_MMX{dsp.AvcBiWeightChroma2x2, BiWeight<kChroma, 2, 2>};
}

}  // namespace tessel
#endif
