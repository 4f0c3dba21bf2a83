// The AVX2 set: 32 bytes a step. This source alone is compiled for AVX2, so nothing of it may run before the processor
// has been asked: it has no object to initialise, and no function but the last that the linker could give to others.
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
namespace {

constexpr auto AvcIdct4x4AddQuad_AVX2 = &Idct4x4AddQuad;
constexpr auto AvcIdct8x8Add_AVX2 = &Idct8x8Add;
constexpr auto AvcIdct8x8AddScaled_AVX2 = &Idct8x8AddScaled;
constexpr auto AvcChromaResidualAdd_AVX2 = &ChromaResidualAdd;
constexpr auto AvcChromaResidualAddScaled_AVX2 = &ChromaResidualAddScaled;

constexpr auto AvcLumaMc16x16Put_AVX2 = &LumaMc<16, 16, Store::Put>;
constexpr auto AvcLumaMc16x16Avg_AVX2 = &LumaMc<16, 16, Store::Avg>;
constexpr auto AvcLumaMc16x8Put_AVX2 = &LumaMc<16, 8, Store::Put>;
constexpr auto AvcLumaMc16x8Avg_AVX2 = &LumaMc<16, 8, Store::Avg>;
constexpr auto AvcLumaMc8x16Put_AVX2 = &LumaMc<8, 16, Store::Put>;
constexpr auto AvcLumaMc8x16Avg_AVX2 = &LumaMc<8, 16, Store::Avg>;
constexpr auto AvcLumaMc8x8Put_AVX2 = &LumaMc<8, 8, Store::Put>;
constexpr auto AvcLumaMc8x8Avg_AVX2 = &LumaMc<8, 8, Store::Avg>;

constexpr auto AvcChromaMc8x8Put_AVX2 = &ChromaMc<8, 8, Store::Put, AvcMv>;
constexpr auto AvcChromaMc8x8Avg_AVX2 = &ChromaMc<8, 8, Store::Avg, AvcMv>;
constexpr auto AvcChromaMc8x4Put_AVX2 = &ChromaMc<8, 4, Store::Put, AvcMv>;
constexpr auto AvcChromaMc8x4Avg_AVX2 = &ChromaMc<8, 4, Store::Avg, AvcMv>;
constexpr auto AvcChromaMc4x8Put_AVX2 = &ChromaMc<4, 8, Store::Put, AvcMv>;
constexpr auto AvcChromaMc4x8Avg_AVX2 = &ChromaMc<4, 8, Store::Avg, AvcMv>;
constexpr auto AvcChromaMc4x4Put_AVX2 = &ChromaMc<4, 4, Store::Put, AvcMv>;
constexpr auto AvcChromaMc4x4Avg_AVX2 = &ChromaMc<4, 4, Store::Avg, AvcMv>;

constexpr auto AvcWeightLuma16x16_AVX2 = &Weight<kLuma, 16, 16>;
constexpr auto AvcWeightLuma16x8_AVX2 = &Weight<kLuma, 16, 8>;
constexpr auto AvcWeightLuma8x16_AVX2 = &Weight<kLuma, 8, 16>;
constexpr auto AvcWeightLuma8x8_AVX2 = &Weight<kLuma, 8, 8>;
constexpr auto AvcWeightChroma8x8_AVX2 = &Weight<kChroma, 8, 8>;
constexpr auto AvcWeightChroma8x4_AVX2 = &Weight<kChroma, 8, 4>;
constexpr auto AvcWeightChroma4x8_AVX2 = &Weight<kChroma, 4, 8>;
constexpr auto AvcWeightChroma4x4_AVX2 = &Weight<kChroma, 4, 4>;
constexpr auto AvcBiWeightLuma16x16_AVX2 = &BiWeight<kLuma, 16, 16>;
constexpr auto AvcBiWeightLuma16x8_AVX2 = &BiWeight<kLuma, 16, 8>;
constexpr auto AvcBiWeightLuma8x16_AVX2 = &BiWeight<kLuma, 8, 16>;
constexpr auto AvcBiWeightLuma8x8_AVX2 = &BiWeight<kLuma, 8, 8>;
constexpr auto AvcBiWeightChroma8x8_AVX2 = &BiWeight<kChroma, 8, 8>;
constexpr auto AvcBiWeightChroma8x4_AVX2 = &BiWeight<kChroma, 8, 4>;
constexpr auto AvcBiWeightChroma4x8_AVX2 = &BiWeight<kChroma, 4, 8>;
constexpr auto AvcBiWeightChroma4x4_AVX2 = &BiWeight<kChroma, 4, 4>;

constexpr auto AvcDeblockMb_AVX2 = &DeblockMb;

constexpr auto AvcPadChromaSides_AVX2 = &PadSidesOfRows<2, 8>;
constexpr auto AvcPadLumaSides_AVX2 = &PadSidesOfRows<1, 16>;
constexpr auto AvcPadChromaBottom_AVX2 = &PadRows<kAvcPadChromaRows, -1>;
constexpr auto AvcPadLumaBottom_AVX2 = &PadRows<kAvcPadLumaRows, -1>;
constexpr auto AvcPadChromaTop_AVX2 = &PadRows<kAvcPadChromaRows, kAvcPadChromaRows>;
constexpr auto AvcPadLumaTop_AVX2 = &PadRows<kAvcPadLumaRows, kAvcPadLumaRows>;

}  // namespace

void AvcInstallAvx2(AvcKernels& kernels) {
  kernels.dsp.AvcIdct4x4AddQuad = AvcIdct4x4AddQuad_AVX2;
  kernels.dsp.AvcIdct8x8Add = AvcIdct8x8Add_AVX2;
  kernels.dsp.AvcIdct8x8AddScaled = AvcIdct8x8AddScaled_AVX2;
  kernels.dsp.AvcChromaResidualAdd = AvcChromaResidualAdd_AVX2;
  kernels.dsp.AvcChromaResidualAddScaled = AvcChromaResidualAddScaled_AVX2;
  kernels.dsp.AvcLumaMc16x16Put = AvcLumaMc16x16Put_AVX2;
  kernels.dsp.AvcLumaMc16x16Avg = AvcLumaMc16x16Avg_AVX2;
  kernels.dsp.AvcLumaMc16x8Put = AvcLumaMc16x8Put_AVX2;
  kernels.dsp.AvcLumaMc16x8Avg = AvcLumaMc16x8Avg_AVX2;
  kernels.dsp.AvcLumaMc8x16Put = AvcLumaMc8x16Put_AVX2;
  kernels.dsp.AvcLumaMc8x16Avg = AvcLumaMc8x16Avg_AVX2;
  kernels.dsp.AvcLumaMc8x8Put = AvcLumaMc8x8Put_AVX2;
  kernels.dsp.AvcLumaMc8x8Avg = AvcLumaMc8x8Avg_AVX2;
  kernels.dsp.AvcChromaMc8x8Put = AvcChromaMc8x8Put_AVX2;
  kernels.dsp.AvcChromaMc8x8Avg = AvcChromaMc8x8Avg_AVX2;
  kernels.dsp.AvcChromaMc8x4Put = AvcChromaMc8x4Put_AVX2;
  kernels.dsp.AvcChromaMc8x4Avg = AvcChromaMc8x4Avg_AVX2;
  kernels.dsp.AvcChromaMc4x8Put = AvcChromaMc4x8Put_AVX2;
  kernels.dsp.AvcChromaMc4x8Avg = AvcChromaMc4x8Avg_AVX2;
  kernels.dsp.AvcChromaMc4x4Put = AvcChromaMc4x4Put_AVX2;
  kernels.dsp.AvcChromaMc4x4Avg = AvcChromaMc4x4Avg_AVX2;
  kernels.dsp.AvcWeightLuma16x16 = AvcWeightLuma16x16_AVX2;
  kernels.dsp.AvcWeightLuma16x8 = AvcWeightLuma16x8_AVX2;
  kernels.dsp.AvcWeightLuma8x16 = AvcWeightLuma8x16_AVX2;
  kernels.dsp.AvcWeightLuma8x8 = AvcWeightLuma8x8_AVX2;
  kernels.dsp.AvcWeightChroma8x8 = AvcWeightChroma8x8_AVX2;
  kernels.dsp.AvcWeightChroma8x4 = AvcWeightChroma8x4_AVX2;
  kernels.dsp.AvcWeightChroma4x8 = AvcWeightChroma4x8_AVX2;
  kernels.dsp.AvcWeightChroma4x4 = AvcWeightChroma4x4_AVX2;
  kernels.dsp.AvcBiWeightLuma16x16 = AvcBiWeightLuma16x16_AVX2;
  kernels.dsp.AvcBiWeightLuma16x8 = AvcBiWeightLuma16x8_AVX2;
  kernels.dsp.AvcBiWeightLuma8x16 = AvcBiWeightLuma8x16_AVX2;
  kernels.dsp.AvcBiWeightLuma8x8 = AvcBiWeightLuma8x8_AVX2;
  kernels.dsp.AvcBiWeightChroma8x8 = AvcBiWeightChroma8x8_AVX2;
  kernels.dsp.AvcBiWeightChroma8x4 = AvcBiWeightChroma8x4_AVX2;
  kernels.dsp.AvcBiWeightChroma4x8 = AvcBiWeightChroma4x8_AVX2;
  kernels.dsp.AvcBiWeightChroma4x4 = AvcBiWeightChroma4x4_AVX2;
  kernels.dsp.AvcDeblockMb = AvcDeblockMb_AVX2;
  kernels.pad.AvcPadChromaSides = AvcPadChromaSides_AVX2;
  kernels.pad.AvcPadLumaSides = AvcPadLumaSides_AVX2;
  kernels.pad.AvcPadChromaBottom = AvcPadChromaBottom_AVX2;
  kernels.pad.AvcPadLumaBottom = AvcPadLumaBottom_AVX2;
  kernels.pad.AvcPadChromaTop = AvcPadChromaTop_AVX2;
  kernels.pad.AvcPadLumaTop = AvcPadLumaTop_AVX2;
}

}  // namespace tessel
#endif
