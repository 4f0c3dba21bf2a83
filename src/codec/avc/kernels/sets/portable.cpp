// The portable set, which fills every slot and needs no special instructions.
#define TESSEL_GENERIC_LANES

#include "codec/avc/kernels/borders.h"
#include "codec/avc/kernels/boundary_strength.h"
#include "codec/avc/kernels/deblock.h"
#include "codec/avc/kernels/luma_mc.h"
#include "codec/avc/kernels/residual.h"
#include "codec/avc/kernels/sets/sets.h"
#include "codec/avc/kernels/weighting.h"
#include "codec/common/paired_chroma.h"

namespace tessel {

void AvcInstallPortable(AvcKernels& kernels) {
  auto& [dsp, pad, intra] = kernels;

  Kernel AvcIdct4x4Add_C{dsp.AvcIdct4x4Add, Add4x4<Flat>};
  Kernel AvcIdct4x4AddScaled_C{dsp.AvcIdct4x4AddScaled, Add4x4<Scaled>};
  Kernel AvcIdct4x4AddQuad_C{dsp.AvcIdct4x4AddQuad, AddQuad<Flat>};
  Kernel AvcIdct4x4AddQuadScaled_C{dsp.AvcIdct4x4AddQuadScaled, AddQuad<Scaled>};
  Kernel AvcIdct8x8Add_C{dsp.AvcIdct8x8Add, Add8x8Flat};
  Kernel AvcIdct8x8AddScaled_C{dsp.AvcIdct8x8AddScaled, Add8x8<Scaled>};
  Kernel AvcIntra16x16ResidualAdd_C{dsp.AvcIntra16x16ResidualAdd, AddIntra16x16<Flat>};
  Kernel AvcIntra16x16ResidualAddScaled_C{dsp.AvcIntra16x16ResidualAddScaled, AddIntra16x16<Scaled>};
  Kernel AvcChromaResidualAdd_C{dsp.AvcChromaResidualAdd, AddChroma<Flat>};
  Kernel AvcChromaResidualAddScaled_C{dsp.AvcChromaResidualAddScaled, AddChroma<Scaled>};

  Kernel AvcLumaMc16x16Put_C{dsp.AvcLumaMc16x16Put, LumaMc<16, 16, Store::Put>};
  Kernel AvcLumaMc16x16Avg_C{dsp.AvcLumaMc16x16Avg, LumaMc<16, 16, Store::Avg>};
  Kernel AvcLumaMc16x8Put_C{dsp.AvcLumaMc16x8Put, LumaMc<16, 8, Store::Put>};
  Kernel AvcLumaMc16x8Avg_C{dsp.AvcLumaMc16x8Avg, LumaMc<16, 8, Store::Avg>};
  Kernel AvcLumaMc8x16Put_C{dsp.AvcLumaMc8x16Put, LumaMc<8, 16, Store::Put>};
  Kernel AvcLumaMc8x16Avg_C{dsp.AvcLumaMc8x16Avg, LumaMc<8, 16, Store::Avg>};
  Kernel AvcLumaMc8x8Put_C{dsp.AvcLumaMc8x8Put, LumaMc<8, 8, Store::Put>};
  Kernel AvcLumaMc8x8Avg_C{dsp.AvcLumaMc8x8Avg, LumaMc<8, 8, Store::Avg>};
  Kernel AvcLumaMc4x4Put_C{dsp.AvcLumaMc4x4Put, LumaMc<4, 4, Store::Put>};
  Kernel AvcLumaMc4x4Avg_C{dsp.AvcLumaMc4x4Avg, LumaMc<4, 4, Store::Avg>};

  Kernel AvcChromaMc8x8Put_C{dsp.AvcChromaMc8x8Put, ChromaMc<8, 8, Store::Put>};
  Kernel AvcChromaMc8x8Avg_C{dsp.AvcChromaMc8x8Avg, ChromaMc<8, 8, Store::Avg>};
  Kernel AvcChromaMc8x4Put_C{dsp.AvcChromaMc8x4Put, ChromaMc<8, 4, Store::Put>};
  Kernel AvcChromaMc8x4Avg_C{dsp.AvcChromaMc8x4Avg, ChromaMc<8, 4, Store::Avg>};
  Kernel AvcChromaMc4x8Put_C{dsp.AvcChromaMc4x8Put, ChromaMc<4, 8, Store::Put>};
  Kernel AvcChromaMc4x8Avg_C{dsp.AvcChromaMc4x8Avg, ChromaMc<4, 8, Store::Avg>};
  Kernel AvcChromaMc4x4Put_C{dsp.AvcChromaMc4x4Put, ChromaMc<4, 4, Store::Put>};
  Kernel AvcChromaMc4x4Avg_C{dsp.AvcChromaMc4x4Avg, ChromaMc<4, 4, Store::Avg>};
  Kernel AvcChromaMc2x2Put_C{dsp.AvcChromaMc2x2Put, ChromaMc<2, 2, Store::Put>};
  Kernel AvcChromaMc2x2Avg_C{dsp.AvcChromaMc2x2Avg, ChromaMc<2, 2, Store::Avg>};

  Kernel AvcWeightLuma16x16_C{dsp.AvcWeightLuma16x16, Weight<kLuma, 16, 16>};
  Kernel AvcWeightLuma16x8_C{dsp.AvcWeightLuma16x8, Weight<kLuma, 16, 8>};
  Kernel AvcWeightLuma8x16_C{dsp.AvcWeightLuma8x16, Weight<kLuma, 8, 16>};
  Kernel AvcWeightLuma8x8_C{dsp.AvcWeightLuma8x8, Weight<kLuma, 8, 8>};
  Kernel AvcWeightLuma4x4_C{dsp.AvcWeightLuma4x4, Weight<kLuma, 4, 4>};
  Kernel AvcWeightChroma8x8_C{dsp.AvcWeightChroma8x8, Weight<kChroma, 8, 8>};
  Kernel AvcWeightChroma8x4_C{dsp.AvcWeightChroma8x4, Weight<kChroma, 8, 4>};
  Kernel AvcWeightChroma4x8_C{dsp.AvcWeightChroma4x8, Weight<kChroma, 4, 8>};
  Kernel AvcWeightChroma4x4_C{dsp.AvcWeightChroma4x4, Weight<kChroma, 4, 4>};
  Kernel AvcWeightChroma2x2_C{dsp.AvcWeightChroma2x2, Weight<kChroma, 2, 2>};
  Kernel AvcBiWeightLuma16x16_C{dsp.AvcBiWeightLuma16x16, BiWeight<kLuma, 16, 16>};
  Kernel AvcBiWeightLuma16x8_C{dsp.AvcBiWeightLuma16x8, BiWeight<kLuma, 16, 8>};
  Kernel AvcBiWeightLuma8x16_C{dsp.AvcBiWeightLuma8x16, BiWeight<kLuma, 8, 16>};
  Kernel AvcBiWeightLuma8x8_C{dsp.AvcBiWeightLuma8x8, BiWeight<kLuma, 8, 8>};
  Kernel AvcBiWeightLuma4x4_C{dsp.AvcBiWeightLuma4x4, BiWeight<kLuma, 4, 4>};
  Kernel AvcBiWeightChroma8x8_C{dsp.AvcBiWeightChroma8x8, BiWeight<kChroma, 8, 8>};
  Kernel AvcBiWeightChroma8x4_C{dsp.AvcBiWeightChroma8x4, BiWeight<kChroma, 8, 4>};
  Kernel AvcBiWeightChroma4x8_C{dsp.AvcBiWeightChroma4x8, BiWeight<kChroma, 4, 8>};
  Kernel AvcBiWeightChroma4x4_C{dsp.AvcBiWeightChroma4x4, BiWeight<kChroma, 4, 4>};
  Kernel AvcBiWeightChroma2x2_C{dsp.AvcBiWeightChroma2x2, BiWeight<kChroma, 2, 2>};

  Kernel AvcIntraBoundaryStrength_C{dsp.AvcIntraBoundaryStrength, IntraBoundaryStrength};
  Kernel AvcInterBoundaryStrength_C{dsp.AvcInterBoundaryStrength, InterBoundaryStrength};
  Kernel AvcDeblockMb_C{dsp.AvcDeblockMb, DeblockMb};
  Kernel AvcSplitChromaPlanes_C{dsp.AvcSplitChromaPlanes, SplitChromaPlanes};

  Kernel AvcPadChromaSides_C{pad.AvcPadChromaSides, PadSidesOfRows<2, 8>};
  Kernel AvcPadLumaSides_C{pad.AvcPadLumaSides, PadSidesOfRows<1, 16>};
  Kernel AvcPadChromaBottom_C{pad.AvcPadChromaBottom, PadRows<kAvcPadChromaRows, -1>};
  Kernel AvcPadLumaBottom_C{pad.AvcPadLumaBottom, PadRows<kAvcPadLumaRows, -1>};
  Kernel AvcPadChromaTop_C{pad.AvcPadChromaTop, PadRows<kAvcPadChromaRows, kAvcPadChromaRows>};
  Kernel AvcPadLumaTop_C{pad.AvcPadLumaTop, PadRows<kAvcPadLumaRows, kAvcPadLumaRows>};

  AVCDEC_InitIntraPred(intra);
}

}  // namespace tessel
