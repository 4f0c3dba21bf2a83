// The SSE2 set: 16 bytes a step.
#ifdef __x86_64__

#include "codec/avc/kernels/boundary_strength.h"
#include "codec/avc/kernels/deblock.h"
#include "codec/avc/kernels/luma_mc.h"
#include "codec/avc/kernels/residual.h"
#include "codec/avc/kernels/sets/sets.h"
#include "codec/avc/kernels/weighting.h"
#include "codec/common/paired_chroma.h"

namespace tessel {
namespace {

constexpr auto AvcIdct4x4AddQuad_SSE2 = &Idct4x4AddQuad;
constexpr auto AvcIdct8x8Add_SSE2 = &Idct8x8Add;
constexpr auto AvcIdct8x8AddScaled_SSE2 = &Idct8x8AddScaled;
constexpr auto AvcIntra16x16ResidualAdd_SSE2 = &Intra16x16ResidualAdd;
constexpr auto AvcIntra16x16ResidualAddScaled_SSE2 = &Intra16x16ResidualAddScaled;
constexpr auto AvcChromaResidualAdd_SSE2 = &ChromaResidualAdd;
constexpr auto AvcChromaResidualAddScaled_SSE2 = &ChromaResidualAddScaled;

constexpr auto AvcLumaMc16x16Put_SSE2 = &LumaMc<16, 16, Store::Put>;
constexpr auto AvcLumaMc16x16Avg_SSE2 = &LumaMc<16, 16, Store::Avg>;
constexpr auto AvcLumaMc16x8Put_SSE2 = &LumaMc<16, 8, Store::Put>;
constexpr auto AvcLumaMc16x8Avg_SSE2 = &LumaMc<16, 8, Store::Avg>;
constexpr auto AvcLumaMc8x16Put_SSE2 = &LumaMc<8, 16, Store::Put>;
constexpr auto AvcLumaMc8x16Avg_SSE2 = &LumaMc<8, 16, Store::Avg>;
constexpr auto AvcLumaMc8x8Put_SSE2 = &LumaMc<8, 8, Store::Put>;
constexpr auto AvcLumaMc8x8Avg_SSE2 = &LumaMc<8, 8, Store::Avg>;

constexpr auto AvcChromaMc8x8Put_SSE2 = &ChromaMc<8, 8, Store::Put, AvcMv>;
constexpr auto AvcChromaMc8x8Avg_SSE2 = &ChromaMc<8, 8, Store::Avg, AvcMv>;
constexpr auto AvcChromaMc8x4Put_SSE2 = &ChromaMc<8, 4, Store::Put, AvcMv>;
constexpr auto AvcChromaMc8x4Avg_SSE2 = &ChromaMc<8, 4, Store::Avg, AvcMv>;
constexpr auto AvcChromaMc4x8Put_SSE2 = &ChromaMc<4, 8, Store::Put, AvcMv>;
constexpr auto AvcChromaMc4x8Avg_SSE2 = &ChromaMc<4, 8, Store::Avg, AvcMv>;
constexpr auto AvcChromaMc4x4Put_SSE2 = &ChromaMc<4, 4, Store::Put, AvcMv>;
constexpr auto AvcChromaMc4x4Avg_SSE2 = &ChromaMc<4, 4, Store::Avg, AvcMv>;

constexpr auto AvcWeightLuma16x16_SSE2 = &Weight<kLuma, 16, 16>;
constexpr auto AvcWeightLuma16x8_SSE2 = &Weight<kLuma, 16, 8>;
constexpr auto AvcWeightLuma8x16_SSE2 = &Weight<kLuma, 8, 16>;
constexpr auto AvcWeightLuma8x8_SSE2 = &Weight<kLuma, 8, 8>;
constexpr auto AvcWeightChroma8x8_SSE2 = &Weight<kChroma, 8, 8>;
constexpr auto AvcWeightChroma8x4_SSE2 = &Weight<kChroma, 8, 4>;
constexpr auto AvcWeightChroma4x8_SSE2 = &Weight<kChroma, 4, 8>;
constexpr auto AvcWeightChroma4x4_SSE2 = &Weight<kChroma, 4, 4>;
constexpr auto AvcBiWeightLuma16x16_SSE2 = &BiWeight<kLuma, 16, 16>;
constexpr auto AvcBiWeightLuma16x8_SSE2 = &BiWeight<kLuma, 16, 8>;
constexpr auto AvcBiWeightLuma8x16_SSE2 = &BiWeight<kLuma, 8, 16>;
constexpr auto AvcBiWeightLuma8x8_SSE2 = &BiWeight<kLuma, 8, 8>;
constexpr auto AvcBiWeightChroma8x8_SSE2 = &BiWeight<kChroma, 8, 8>;
constexpr auto AvcBiWeightChroma8x4_SSE2 = &BiWeight<kChroma, 8, 4>;
constexpr auto AvcBiWeightChroma4x8_SSE2 = &BiWeight<kChroma, 4, 8>;
constexpr auto AvcBiWeightChroma4x4_SSE2 = &BiWeight<kChroma, 4, 4>;

constexpr auto AvcInterBoundaryStrength_SSE2 = &InterBoundaryStrength;
constexpr auto AvcDeblockMb_SSE2 = &DeblockMb;
constexpr auto AvcSplitChromaPlanes_SSE2 = &SplitChromaPlanes;

}  // namespace

void AvcInstallSse2(AvcKernels& kernels) {
  kernels.dsp.AvcIdct4x4AddQuad = AvcIdct4x4AddQuad_SSE2;
  kernels.dsp.AvcIdct8x8Add = AvcIdct8x8Add_SSE2;
  kernels.dsp.AvcIdct8x8AddScaled = AvcIdct8x8AddScaled_SSE2;
  kernels.dsp.AvcIntra16x16ResidualAdd = AvcIntra16x16ResidualAdd_SSE2;
  kernels.dsp.AvcIntra16x16ResidualAddScaled = AvcIntra16x16ResidualAddScaled_SSE2;
  kernels.dsp.AvcChromaResidualAdd = AvcChromaResidualAdd_SSE2;
  kernels.dsp.AvcChromaResidualAddScaled = AvcChromaResidualAddScaled_SSE2;
  kernels.dsp.AvcLumaMc16x16Put = AvcLumaMc16x16Put_SSE2;
  kernels.dsp.AvcLumaMc16x16Avg = AvcLumaMc16x16Avg_SSE2;
  kernels.dsp.AvcLumaMc16x8Put = AvcLumaMc16x8Put_SSE2;
  kernels.dsp.AvcLumaMc16x8Avg = AvcLumaMc16x8Avg_SSE2;
  kernels.dsp.AvcLumaMc8x16Put = AvcLumaMc8x16Put_SSE2;
  kernels.dsp.AvcLumaMc8x16Avg = AvcLumaMc8x16Avg_SSE2;
  kernels.dsp.AvcLumaMc8x8Put = AvcLumaMc8x8Put_SSE2;
  kernels.dsp.AvcLumaMc8x8Avg = AvcLumaMc8x8Avg_SSE2;
  kernels.dsp.AvcChromaMc8x8Put = AvcChromaMc8x8Put_SSE2;
  kernels.dsp.AvcChromaMc8x8Avg = AvcChromaMc8x8Avg_SSE2;
  kernels.dsp.AvcChromaMc8x4Put = AvcChromaMc8x4Put_SSE2;
  kernels.dsp.AvcChromaMc8x4Avg = AvcChromaMc8x4Avg_SSE2;
  kernels.dsp.AvcChromaMc4x8Put = AvcChromaMc4x8Put_SSE2;
  kernels.dsp.AvcChromaMc4x8Avg = AvcChromaMc4x8Avg_SSE2;
  kernels.dsp.AvcChromaMc4x4Put = AvcChromaMc4x4Put_SSE2;
  kernels.dsp.AvcChromaMc4x4Avg = AvcChromaMc4x4Avg_SSE2;
  kernels.dsp.AvcWeightLuma16x16 = AvcWeightLuma16x16_SSE2;
  kernels.dsp.AvcWeightLuma16x8 = AvcWeightLuma16x8_SSE2;
  kernels.dsp.AvcWeightLuma8x16 = AvcWeightLuma8x16_SSE2;
  kernels.dsp.AvcWeightLuma8x8 = AvcWeightLuma8x8_SSE2;
  kernels.dsp.AvcWeightChroma8x8 = AvcWeightChroma8x8_SSE2;
  kernels.dsp.AvcWeightChroma8x4 = AvcWeightChroma8x4_SSE2;
  kernels.dsp.AvcWeightChroma4x8 = AvcWeightChroma4x8_SSE2;
  kernels.dsp.AvcWeightChroma4x4 = AvcWeightChroma4x4_SSE2;
  kernels.dsp.AvcBiWeightLuma16x16 = AvcBiWeightLuma16x16_SSE2;
  kernels.dsp.AvcBiWeightLuma16x8 = AvcBiWeightLuma16x8_SSE2;
  kernels.dsp.AvcBiWeightLuma8x16 = AvcBiWeightLuma8x16_SSE2;
  kernels.dsp.AvcBiWeightLuma8x8 = AvcBiWeightLuma8x8_SSE2;
  kernels.dsp.AvcBiWeightChroma8x8 = AvcBiWeightChroma8x8_SSE2;
  kernels.dsp.AvcBiWeightChroma8x4 = AvcBiWeightChroma8x4_SSE2;
  kernels.dsp.AvcBiWeightChroma4x8 = AvcBiWeightChroma4x8_SSE2;
  kernels.dsp.AvcBiWeightChroma4x4 = AvcBiWeightChroma4x4_SSE2;
  kernels.dsp.AvcInterBoundaryStrength = AvcInterBoundaryStrength_SSE2;
  kernels.dsp.AvcDeblockMb = AvcDeblockMb_SSE2;
  kernels.dsp.AvcSplitChromaPlanes = AvcSplitChromaPlanes_SSE2;
}

}  // namespace tessel
#endif
