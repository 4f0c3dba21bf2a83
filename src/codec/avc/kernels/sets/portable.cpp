// The portable set: every slot, without an instruction of any one processor.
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
namespace {

constexpr auto AvcIdct4x4Add_C = &Idct4x4Add;
constexpr auto AvcIdct4x4AddScaled_C = &Idct4x4AddScaled;
constexpr auto AvcIdct4x4AddQuad_C = &Idct4x4AddQuad;
constexpr auto AvcIdct4x4AddQuadScaled_C = &Idct4x4AddQuadScaled;
constexpr auto AvcIdct8x8Add_C = &Idct8x8Add;
constexpr auto AvcIdct8x8AddScaled_C = &Idct8x8AddScaled;
constexpr auto AvcIntra16x16ResidualAdd_C = &Intra16x16ResidualAdd;
constexpr auto AvcIntra16x16ResidualAddScaled_C = &Intra16x16ResidualAddScaled;
constexpr auto AvcChromaResidualAdd_C = &ChromaResidualAdd;
constexpr auto AvcChromaResidualAddScaled_C = &ChromaResidualAddScaled;

constexpr auto AvcLumaMc16x16Put_C = &LumaMc<16, 16, Store::Put>;
constexpr auto AvcLumaMc16x16Avg_C = &LumaMc<16, 16, Store::Avg>;
constexpr auto AvcLumaMc16x8Put_C = &LumaMc<16, 8, Store::Put>;
constexpr auto AvcLumaMc16x8Avg_C = &LumaMc<16, 8, Store::Avg>;
constexpr auto AvcLumaMc8x16Put_C = &LumaMc<8, 16, Store::Put>;
constexpr auto AvcLumaMc8x16Avg_C = &LumaMc<8, 16, Store::Avg>;
constexpr auto AvcLumaMc8x8Put_C = &LumaMc<8, 8, Store::Put>;
constexpr auto AvcLumaMc8x8Avg_C = &LumaMc<8, 8, Store::Avg>;
constexpr auto AvcLumaMc4x4Put_C = &LumaMc<4, 4, Store::Put>;
constexpr auto AvcLumaMc4x4Avg_C = &LumaMc<4, 4, Store::Avg>;

constexpr auto AvcChromaMc8x8Put_C = &ChromaMc<8, 8, Store::Put, AvcMv>;
constexpr auto AvcChromaMc8x8Avg_C = &ChromaMc<8, 8, Store::Avg, AvcMv>;
constexpr auto AvcChromaMc8x4Put_C = &ChromaMc<8, 4, Store::Put, AvcMv>;
constexpr auto AvcChromaMc8x4Avg_C = &ChromaMc<8, 4, Store::Avg, AvcMv>;
constexpr auto AvcChromaMc4x8Put_C = &ChromaMc<4, 8, Store::Put, AvcMv>;
constexpr auto AvcChromaMc4x8Avg_C = &ChromaMc<4, 8, Store::Avg, AvcMv>;
constexpr auto AvcChromaMc4x4Put_C = &ChromaMc<4, 4, Store::Put, AvcMv>;
constexpr auto AvcChromaMc4x4Avg_C = &ChromaMc<4, 4, Store::Avg, AvcMv>;
constexpr auto AvcChromaMc2x2Put_C = &ChromaMc<2, 2, Store::Put, AvcMv>;
constexpr auto AvcChromaMc2x2Avg_C = &ChromaMc<2, 2, Store::Avg, AvcMv>;

constexpr auto AvcWeightLuma16x16_C = &Weight<kLuma, 16, 16>;
constexpr auto AvcWeightLuma16x8_C = &Weight<kLuma, 16, 8>;
constexpr auto AvcWeightLuma8x16_C = &Weight<kLuma, 8, 16>;
constexpr auto AvcWeightLuma8x8_C = &Weight<kLuma, 8, 8>;
constexpr auto AvcWeightLuma4x4_C = &Weight<kLuma, 4, 4>;
constexpr auto AvcWeightChroma8x8_C = &Weight<kChroma, 8, 8>;
constexpr auto AvcWeightChroma8x4_C = &Weight<kChroma, 8, 4>;
constexpr auto AvcWeightChroma4x8_C = &Weight<kChroma, 4, 8>;
constexpr auto AvcWeightChroma4x4_C = &Weight<kChroma, 4, 4>;
constexpr auto AvcWeightChroma2x2_C = &Weight<kChroma, 2, 2>;
constexpr auto AvcBiWeightLuma16x16_C = &BiWeight<kLuma, 16, 16>;
constexpr auto AvcBiWeightLuma16x8_C = &BiWeight<kLuma, 16, 8>;
constexpr auto AvcBiWeightLuma8x16_C = &BiWeight<kLuma, 8, 16>;
constexpr auto AvcBiWeightLuma8x8_C = &BiWeight<kLuma, 8, 8>;
constexpr auto AvcBiWeightLuma4x4_C = &BiWeight<kLuma, 4, 4>;
constexpr auto AvcBiWeightChroma8x8_C = &BiWeight<kChroma, 8, 8>;
constexpr auto AvcBiWeightChroma8x4_C = &BiWeight<kChroma, 8, 4>;
constexpr auto AvcBiWeightChroma4x8_C = &BiWeight<kChroma, 4, 8>;
constexpr auto AvcBiWeightChroma4x4_C = &BiWeight<kChroma, 4, 4>;
constexpr auto AvcBiWeightChroma2x2_C = &BiWeight<kChroma, 2, 2>;

constexpr auto AvcIntraBoundaryStrength_C = &IntraBoundaryStrength;
constexpr auto AvcInterBoundaryStrength_C = &InterBoundaryStrength;
constexpr auto AvcDeblockMb_C = &DeblockMb;
constexpr auto AvcSplitChromaPlanes_C = &SplitChromaPlanes;

constexpr auto AvcPadChromaSides_C = &PadSidesOfRows<2, 8>;
constexpr auto AvcPadLumaSides_C = &PadSidesOfRows<1, 16>;
constexpr auto AvcPadChromaBottom_C = &PadRows<kAvcPadChromaRows, -1>;
constexpr auto AvcPadLumaBottom_C = &PadRows<kAvcPadLumaRows, -1>;
constexpr auto AvcPadChromaTop_C = &PadRows<kAvcPadChromaRows, kAvcPadChromaRows>;
constexpr auto AvcPadLumaTop_C = &PadRows<kAvcPadLumaRows, kAvcPadLumaRows>;

}  // namespace

void AvcInstallPortable(AvcKernels& kernels) {
  kernels.dsp.AvcIdct4x4Add = AvcIdct4x4Add_C;
  kernels.dsp.AvcIdct4x4AddScaled = AvcIdct4x4AddScaled_C;
  kernels.dsp.AvcIdct4x4AddQuad = AvcIdct4x4AddQuad_C;
  kernels.dsp.AvcIdct4x4AddQuadScaled = AvcIdct4x4AddQuadScaled_C;
  kernels.dsp.AvcIdct8x8Add = AvcIdct8x8Add_C;
  kernels.dsp.AvcIdct8x8AddScaled = AvcIdct8x8AddScaled_C;
  kernels.dsp.AvcIntra16x16ResidualAdd = AvcIntra16x16ResidualAdd_C;
  kernels.dsp.AvcIntra16x16ResidualAddScaled = AvcIntra16x16ResidualAddScaled_C;
  kernels.dsp.AvcChromaResidualAdd = AvcChromaResidualAdd_C;
  kernels.dsp.AvcChromaResidualAddScaled = AvcChromaResidualAddScaled_C;
  kernels.dsp.AvcLumaMc16x16Put = AvcLumaMc16x16Put_C;
  kernels.dsp.AvcLumaMc16x16Avg = AvcLumaMc16x16Avg_C;
  kernels.dsp.AvcLumaMc16x8Put = AvcLumaMc16x8Put_C;
  kernels.dsp.AvcLumaMc16x8Avg = AvcLumaMc16x8Avg_C;
  kernels.dsp.AvcLumaMc8x16Put = AvcLumaMc8x16Put_C;
  kernels.dsp.AvcLumaMc8x16Avg = AvcLumaMc8x16Avg_C;
  kernels.dsp.AvcLumaMc8x8Put = AvcLumaMc8x8Put_C;
  kernels.dsp.AvcLumaMc8x8Avg = AvcLumaMc8x8Avg_C;
  kernels.dsp.AvcLumaMc4x4Put = AvcLumaMc4x4Put_C;
  kernels.dsp.AvcLumaMc4x4Avg = AvcLumaMc4x4Avg_C;
  kernels.dsp.AvcChromaMc8x8Put = AvcChromaMc8x8Put_C;
  kernels.dsp.AvcChromaMc8x8Avg = AvcChromaMc8x8Avg_C;
  kernels.dsp.AvcChromaMc8x4Put = AvcChromaMc8x4Put_C;
  kernels.dsp.AvcChromaMc8x4Avg = AvcChromaMc8x4Avg_C;
  kernels.dsp.AvcChromaMc4x8Put = AvcChromaMc4x8Put_C;
  kernels.dsp.AvcChromaMc4x8Avg = AvcChromaMc4x8Avg_C;
  kernels.dsp.AvcChromaMc4x4Put = AvcChromaMc4x4Put_C;
  kernels.dsp.AvcChromaMc4x4Avg = AvcChromaMc4x4Avg_C;
  kernels.dsp.AvcChromaMc2x2Put = AvcChromaMc2x2Put_C;
  kernels.dsp.AvcChromaMc2x2Avg = AvcChromaMc2x2Avg_C;
  kernels.dsp.AvcWeightLuma16x16 = AvcWeightLuma16x16_C;
  kernels.dsp.AvcWeightLuma16x8 = AvcWeightLuma16x8_C;
  kernels.dsp.AvcWeightLuma8x16 = AvcWeightLuma8x16_C;
  kernels.dsp.AvcWeightLuma8x8 = AvcWeightLuma8x8_C;
  kernels.dsp.AvcWeightLuma4x4 = AvcWeightLuma4x4_C;
  kernels.dsp.AvcWeightChroma8x8 = AvcWeightChroma8x8_C;
  kernels.dsp.AvcWeightChroma8x4 = AvcWeightChroma8x4_C;
  kernels.dsp.AvcWeightChroma4x8 = AvcWeightChroma4x8_C;
  kernels.dsp.AvcWeightChroma4x4 = AvcWeightChroma4x4_C;
  kernels.dsp.AvcWeightChroma2x2 = AvcWeightChroma2x2_C;
  kernels.dsp.AvcBiWeightLuma16x16 = AvcBiWeightLuma16x16_C;
  kernels.dsp.AvcBiWeightLuma16x8 = AvcBiWeightLuma16x8_C;
  kernels.dsp.AvcBiWeightLuma8x16 = AvcBiWeightLuma8x16_C;
  kernels.dsp.AvcBiWeightLuma8x8 = AvcBiWeightLuma8x8_C;
  kernels.dsp.AvcBiWeightLuma4x4 = AvcBiWeightLuma4x4_C;
  kernels.dsp.AvcBiWeightChroma8x8 = AvcBiWeightChroma8x8_C;
  kernels.dsp.AvcBiWeightChroma8x4 = AvcBiWeightChroma8x4_C;
  kernels.dsp.AvcBiWeightChroma4x8 = AvcBiWeightChroma4x8_C;
  kernels.dsp.AvcBiWeightChroma4x4 = AvcBiWeightChroma4x4_C;
  kernels.dsp.AvcBiWeightChroma2x2 = AvcBiWeightChroma2x2_C;
  kernels.dsp.AvcIntraBoundaryStrength = AvcIntraBoundaryStrength_C;
  kernels.dsp.AvcInterBoundaryStrength = AvcInterBoundaryStrength_C;
  kernels.dsp.AvcDeblockMb = AvcDeblockMb_C;
  kernels.dsp.AvcSplitChromaPlanes = AvcSplitChromaPlanes_C;
  kernels.pad.AvcPadChromaSides = AvcPadChromaSides_C;
  kernels.pad.AvcPadLumaSides = AvcPadLumaSides_C;
  kernels.pad.AvcPadChromaBottom = AvcPadChromaBottom_C;
  kernels.pad.AvcPadLumaBottom = AvcPadLumaBottom_C;
  kernels.pad.AvcPadChromaTop = AvcPadChromaTop_C;
  kernels.pad.AvcPadLumaTop = AvcPadLumaTop_C;
  AVCDEC_InitIntraPred(kernels.intra);
}

}  // namespace tessel
