// The AVX2 set, which processes up to 32 bytes per step. None of its code may run on processors without AVX2. This file
// therefore has no static initialisers, and exports only its last function, because the linker might use its copy of
// any other function elsewhere.
#ifdef __x86_64__
#define TESSEL_AVX2_LANES

#include "codec/avc/kernels/borders.h"
#include "codec/avc/kernels/deblock.h"
#include "codec/avc/kernels/luma_mc.h"
#include "codec/avc/kernels/residual.h"
#include "codec/avc/kernels/sets/sets.h"
#include "codec/avc/kernels/weighting.h"
#include "codec/common/paired_chroma.h"

namespace tessel {

void AvcInstallAvx2(AvcKernels& kernels) {
  AvcDspTable& dsp = kernels.dsp;
  AvcPadTable& pad = kernels.pad;

  Kernel AvcIdct4x4AddQuad_AVX2{dsp.AvcIdct4x4AddQuad, AddQuad<Flat>};
  Kernel AvcIdct8x8Add_AVX2{dsp.AvcIdct8x8Add, Add8x8Flat};
  Kernel AvcIdct8x8AddScaled_AVX2{dsp.AvcIdct8x8AddScaled, Add8x8<Scaled>};
  Kernel AvcChromaResidualAdd_AVX2{dsp.AvcChromaResidualAdd, AddChroma<Flat>};
  Kernel AvcChromaResidualAddScaled_AVX2{dsp.AvcChromaResidualAddScaled, AddChroma<Scaled>};

  Kernel AvcLumaMc16x16Put_AVX2{dsp.AvcLumaMc16x16Put, LumaMc<16, 16, Store::Put>};
  Kernel AvcLumaMc16x16Avg_AVX2{dsp.AvcLumaMc16x16Avg, LumaMc<16, 16, Store::Avg>};
  Kernel AvcLumaMc16x8Put_AVX2{dsp.AvcLumaMc16x8Put, LumaMc<16, 8, Store::Put>};
  Kernel AvcLumaMc16x8Avg_AVX2{dsp.AvcLumaMc16x8Avg, LumaMc<16, 8, Store::Avg>};
  Kernel AvcLumaMc8x16Put_AVX2{dsp.AvcLumaMc8x16Put, LumaMc<8, 16, Store::Put>};
  Kernel AvcLumaMc8x16Avg_AVX2{dsp.AvcLumaMc8x16Avg, LumaMc<8, 16, Store::Avg>};
  Kernel AvcLumaMc8x8Put_AVX2{dsp.AvcLumaMc8x8Put, LumaMc<8, 8, Store::Put>};
  Kernel AvcLumaMc8x8Avg_AVX2{dsp.AvcLumaMc8x8Avg, LumaMc<8, 8, Store::Avg>};

  Kernel AvcChromaMc8x8Put_AVX2{dsp.AvcChromaMc8x8Put, ChromaMc<8, 8, Store::Put>};
  Kernel AvcChromaMc8x8Avg_AVX2{dsp.AvcChromaMc8x8Avg, ChromaMc<8, 8, Store::Avg>};
  Kernel AvcChromaMc8x4Put_AVX2{dsp.AvcChromaMc8x4Put, ChromaMc<8, 4, Store::Put>};
  Kernel AvcChromaMc8x4Avg_AVX2{dsp.AvcChromaMc8x4Avg, ChromaMc<8, 4, Store::Avg>};
  Kernel AvcChromaMc4x8Put_AVX2{dsp.AvcChromaMc4x8Put, ChromaMc<4, 8, Store::Put>};
  Kernel AvcChromaMc4x8Avg_AVX2{dsp.AvcChromaMc4x8Avg, ChromaMc<4, 8, Store::Avg>};
  Kernel AvcChromaMc4x4Put_AVX2{dsp.AvcChromaMc4x4Put, ChromaMc<4, 4, Store::Put>};
  Kernel AvcChromaMc4x4Avg_AVX2{dsp.AvcChromaMc4x4Avg, ChromaMc<4, 4, Store::Avg>};

  Kernel AvcWeightLuma16x16_AVX2{dsp.AvcWeightLuma16x16, Weight<kLuma, 16, 16>};
  Kernel AvcWeightLuma16x8_AVX2{dsp.AvcWeightLuma16x8, Weight<kLuma, 16, 8>};
  Kernel AvcWeightLuma8x16_AVX2{dsp.AvcWeightLuma8x16, Weight<kLuma, 8, 16>};
  Kernel AvcWeightLuma8x8_AVX2{dsp.AvcWeightLuma8x8, Weight<kLuma, 8, 8>};
  Kernel AvcWeightChroma8x8_AVX2{dsp.AvcWeightChroma8x8, Weight<kChroma, 8, 8>};
  Kernel AvcWeightChroma8x4_AVX2{dsp.AvcWeightChroma8x4, Weight<kChroma, 8, 4>};
  Kernel AvcWeightChroma4x8_AVX2{dsp.AvcWeightChroma4x8, Weight<kChroma, 4, 8>};
  Kernel AvcWeightChroma4x4_AVX2{dsp.AvcWeightChroma4x4, Weight<kChroma, 4, 4>};
  Kernel AvcBiWeightLuma16x16_AVX2{dsp.AvcBiWeightLuma16x16, BiWeight<kLuma, 16, 16>};
  Kernel AvcBiWeightLuma16x8_AVX2{dsp.AvcBiWeightLuma16x8, BiWeight<kLuma, 16, 8>};
  Kernel AvcBiWeightLuma8x16_AVX2{dsp.AvcBiWeightLuma8x16, BiWeight<kLuma, 8, 16>};
  Kernel AvcBiWeightLuma8x8_AVX2{dsp.AvcBiWeightLuma8x8, BiWeight<kLuma, 8, 8>};
  Kernel AvcBiWeightChroma8x8_AVX2{dsp.AvcBiWeightChroma8x8, BiWeight<kChroma, 8, 8>};
  Kernel AvcBiWeightChroma8x4_AVX2{dsp.AvcBiWeightChroma8x4, BiWeight<kChroma, 8, 4>};
  Kernel AvcBiWeightChroma4x8_AVX2{dsp.AvcBiWeightChroma4x8, BiWeight<kChroma, 4, 8>};
  Kernel AvcBiWeightChroma4x4_AVX2{dsp.AvcBiWeightChroma4x4, BiWeight<kChroma, 4, 4>};

  Kernel AvcDeblockMb_AVX2{dsp.AvcDeblockMb, DeblockMb};

  Kernel AvcPadChromaSides_AVX2{pad.AvcPadChromaSides, PadSidesOfRows<2, 8>};
  Kernel AvcPadLumaSides_AVX2{pad.AvcPadLumaSides, PadSidesOfRows<1, 16>};
  Kernel AvcPadChromaBottom_AVX2{pad.AvcPadChromaBottom, PadRows<kAvcPadChromaRows, -1>};
  Kernel AvcPadLumaBottom_AVX2{pad.AvcPadLumaBottom, PadRows<kAvcPadLumaRows, -1>};
  Kernel AvcPadChromaTop_AVX2{pad.AvcPadChromaTop, PadRows<kAvcPadChromaRows, kAvcPadChromaRows>};
  Kernel AvcPadLumaTop_AVX2{pad.AvcPadLumaTop, PadRows<kAvcPadLumaRows, kAvcPadLumaRows>};
}

}  // namespace tessel
#endif
