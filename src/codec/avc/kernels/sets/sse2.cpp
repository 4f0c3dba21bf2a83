// The SSE2 set, which processes up to 16 bytes per step.
#ifdef __x86_64__

#include "codec/avc/kernels/boundary_strength.h"
#include "codec/avc/kernels/deblock.h"
#include "codec/avc/kernels/luma_mc.h"
#include "codec/avc/kernels/residual.h"
#include "codec/avc/kernels/sets/sets.h"
#include "codec/avc/kernels/weighting.h"
#include "codec/common/paired_chroma.h"

namespace tessel {

void AvcInstallSse2(AvcKernels& kernels) {
  AvcDspTable& dsp = kernels.dsp;
  Kernel AvcIdct4x4AddQuad_SSE2{dsp.AvcIdct4x4AddQuad, AddQuad<Flat>};
  Kernel AvcIdct8x8Add_SSE2{dsp.AvcIdct8x8Add, Add8x8Flat};
  Kernel AvcIdct8x8AddScaled_SSE2{dsp.AvcIdct8x8AddScaled, Add8x8<Scaled>};
  Kernel AvcIntra16x16ResidualAdd_SSE2{dsp.AvcIntra16x16ResidualAdd, AddIntra16x16<Flat>};
  Kernel AvcIntra16x16ResidualAddScaled_SSE2{dsp.AvcIntra16x16ResidualAddScaled, AddIntra16x16<Scaled>};
  Kernel AvcChromaResidualAdd_SSE2{dsp.AvcChromaResidualAdd, AddChroma<Flat>};
  Kernel AvcChromaResidualAddScaled_SSE2{dsp.AvcChromaResidualAddScaled, AddChroma<Scaled>};

  Kernel AvcLumaMc16x16Put_SSE2{dsp.AvcLumaMc16x16Put, LumaMc<16, 16, Store::Put>};
  Kernel AvcLumaMc16x16Avg_SSE2{dsp.AvcLumaMc16x16Avg, LumaMc<16, 16, Store::Avg>};
  Kernel AvcLumaMc16x8Put_SSE2{dsp.AvcLumaMc16x8Put, LumaMc<16, 8, Store::Put>};
  Kernel AvcLumaMc16x8Avg_SSE2{dsp.AvcLumaMc16x8Avg, LumaMc<16, 8, Store::Avg>};
  Kernel AvcLumaMc8x16Put_SSE2{dsp.AvcLumaMc8x16Put, LumaMc<8, 16, Store::Put>};
  Kernel AvcLumaMc8x16Avg_SSE2{dsp.AvcLumaMc8x16Avg, LumaMc<8, 16, Store::Avg>};
  Kernel AvcLumaMc8x8Put_SSE2{dsp.AvcLumaMc8x8Put, LumaMc<8, 8, Store::Put>};
  Kernel AvcLumaMc8x8Avg_SSE2{dsp.AvcLumaMc8x8Avg, LumaMc<8, 8, Store::Avg>};

  Kernel AvcChromaMc8x8Put_SSE2{dsp.AvcChromaMc8x8Put, ChromaMc<8, 8, Store::Put>};
  Kernel AvcChromaMc8x8Avg_SSE2{dsp.AvcChromaMc8x8Avg, ChromaMc<8, 8, Store::Avg>};
  Kernel AvcChromaMc8x4Put_SSE2{dsp.AvcChromaMc8x4Put, ChromaMc<8, 4, Store::Put>};
  Kernel AvcChromaMc8x4Avg_SSE2{dsp.AvcChromaMc8x4Avg, ChromaMc<8, 4, Store::Avg>};
  Kernel AvcChromaMc4x8Put_SSE2{dsp.AvcChromaMc4x8Put, ChromaMc<4, 8, Store::Put>};
  Kernel AvcChromaMc4x8Avg_SSE2{dsp.AvcChromaMc4x8Avg, ChromaMc<4, 8, Store::Avg>};
  Kernel AvcChromaMc4x4Put_SSE2{dsp.AvcChromaMc4x4Put, ChromaMc<4, 4, Store::Put>};
  Kernel AvcChromaMc4x4Avg_SSE2{dsp.AvcChromaMc4x4Avg, ChromaMc<4, 4, Store::Avg>};

  Kernel AvcWeightLuma16x16_SSE2{dsp.AvcWeightLuma16x16, Weight<kLuma, 16, 16>};
  Kernel AvcWeightLuma16x8_SSE2{dsp.AvcWeightLuma16x8, Weight<kLuma, 16, 8>};
  Kernel AvcWeightLuma8x16_SSE2{dsp.AvcWeightLuma8x16, Weight<kLuma, 8, 16>};
  Kernel AvcWeightLuma8x8_SSE2{dsp.AvcWeightLuma8x8, Weight<kLuma, 8, 8>};
  Kernel AvcWeightChroma8x8_SSE2{dsp.AvcWeightChroma8x8, Weight<kChroma, 8, 8>};
  Kernel AvcWeightChroma8x4_SSE2{dsp.AvcWeightChroma8x4, Weight<kChroma, 8, 4>};
  Kernel AvcWeightChroma4x8_SSE2{dsp.AvcWeightChroma4x8, Weight<kChroma, 4, 8>};
  Kernel AvcWeightChroma4x4_SSE2{dsp.AvcWeightChroma4x4, Weight<kChroma, 4, 4>};
  Kernel AvcBiWeightLuma16x16_SSE2{dsp.AvcBiWeightLuma16x16, BiWeight<kLuma, 16, 16>};
  Kernel AvcBiWeightLuma16x8_SSE2{dsp.AvcBiWeightLuma16x8, BiWeight<kLuma, 16, 8>};
  Kernel AvcBiWeightLuma8x16_SSE2{dsp.AvcBiWeightLuma8x16, BiWeight<kLuma, 8, 16>};
  Kernel AvcBiWeightLuma8x8_SSE2{dsp.AvcBiWeightLuma8x8, BiWeight<kLuma, 8, 8>};
  Kernel AvcBiWeightChroma8x8_SSE2{dsp.AvcBiWeightChroma8x8, BiWeight<kChroma, 8, 8>};
  Kernel AvcBiWeightChroma8x4_SSE2{dsp.AvcBiWeightChroma8x4, BiWeight<kChroma, 8, 4>};
  Kernel AvcBiWeightChroma4x8_SSE2{dsp.AvcBiWeightChroma4x8, BiWeight<kChroma, 4, 8>};
  Kernel AvcBiWeightChroma4x4_SSE2{dsp.AvcBiWeightChroma4x4, BiWeight<kChroma, 4, 4>};

  Kernel AvcInterBoundaryStrength_SSE2{dsp.AvcInterBoundaryStrength, InterBoundaryStrength};
  Kernel AvcDeblockMb_SSE2{dsp.AvcDeblockMb, DeblockMb};
  Kernel AvcSplitChromaPlanes_SSE2{dsp.AvcSplitChromaPlanes, SplitChromaPlanes};
}

}  // namespace tessel
#endif
