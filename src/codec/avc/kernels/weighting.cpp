// Weighted sample prediction (H.264 8.4.2.3.2).
#include "codec/avc/kernels/avc_kernels.h"
#include "codec/common/lanes.h"

namespace tessel {
namespace {

using namespace lanes;

// The value is the number of components that take turns in a row.
enum Plane { kLuma = 1, kChroma = 2 };

template <Plane P>
I16x8 ByColumn(const int32_t by_component[2]) {
  return SplatPair(by_component[0], by_component[P - 1]);
}

// W x H samples of each component. A product of a sample and a weight just fits 16 bits, with rounding and offset.
template <Plane P, int W, int H>
void Weight(uint8_t* dst, ptrdiff_t step, const uint8_t* src, const AvcWeight& by) {
  constexpr int kBytes = P * W;
  const int shift = by.log2_denom;
  const I16x8 weight = ByColumn<P>(by.weight), offset = ByColumn<P>(by.offset), round = Splat(1 << shift >> 1);
  for (int y = 0; y < H; ++y, src += kAvcPredictionStep, dst += step) {
    const auto weighted = [&](int x) {
      return Add(Add(Mul(LoadSamples<kBytes>(src + x), weight), round) >> shift, offset);
    };
    StoreBytes<kBytes>(dst, PackRow<kBytes>(weighted));
  }
}

// Two products don't fit, so the first step of the shift is taken while they are added. The rounding term is
// subtracted, where there is room for it, and made up for in the offset.
template <Plane P, int W, int H>
void BiWeight(uint8_t* dst, ptrdiff_t step, const uint8_t* src0, const uint8_t* src1, const AvcBiWeight& by) {
  constexpr int kBytes = P * W;
  const int shift = by.log2_denom;
  const I16x8 weight0 = ByColumn<P>(by.weight[0]), weight1 = ByColumn<P>(by.weight[1]);
  const I16x8 offset = Add(ByColumn<P>(by.offset), Splat(1)), round = Splat(1 << shift);
  for (int y = 0; y < H; ++y, src0 += kAvcPredictionStep, src1 += kAvcPredictionStep, dst += step) {
    const auto weighted = [&](int x) {
      const I16x8 first = Mul(LoadSamples<kBytes>(src0 + x), weight0),
                  second = Mul(LoadSamples<kBytes>(src1 + x), weight1);
      return Add(HalfSum(Sub(first, round), second) >> shift, offset);
    };
    StoreBytes<kBytes>(dst, PackRow<kBytes>(weighted));
  }
}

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

}  // namespace

void AvcInstallWeighting(AvcDspTable& table) {
  table.AvcWeightLuma16x16 = AvcWeightLuma16x16_C;
  table.AvcWeightLuma16x8 = AvcWeightLuma16x8_C;
  table.AvcWeightLuma8x16 = AvcWeightLuma8x16_C;
  table.AvcWeightLuma8x8 = AvcWeightLuma8x8_C;
  table.AvcWeightLuma4x4 = AvcWeightLuma4x4_C;
  table.AvcWeightChroma8x8 = AvcWeightChroma8x8_C;
  table.AvcWeightChroma8x4 = AvcWeightChroma8x4_C;
  table.AvcWeightChroma4x8 = AvcWeightChroma4x8_C;
  table.AvcWeightChroma4x4 = AvcWeightChroma4x4_C;
  table.AvcWeightChroma2x2 = AvcWeightChroma2x2_C;
  table.AvcBiWeightLuma16x16 = AvcBiWeightLuma16x16_C;
  table.AvcBiWeightLuma16x8 = AvcBiWeightLuma16x8_C;
  table.AvcBiWeightLuma8x16 = AvcBiWeightLuma8x16_C;
  table.AvcBiWeightLuma8x8 = AvcBiWeightLuma8x8_C;
  table.AvcBiWeightLuma4x4 = AvcBiWeightLuma4x4_C;
  table.AvcBiWeightChroma8x8 = AvcBiWeightChroma8x8_C;
  table.AvcBiWeightChroma8x4 = AvcBiWeightChroma8x4_C;
  table.AvcBiWeightChroma4x8 = AvcBiWeightChroma4x8_C;
  table.AvcBiWeightChroma4x4 = AvcBiWeightChroma4x4_C;
  table.AvcBiWeightChroma2x2 = AvcBiWeightChroma2x2_C;
}

}  // namespace tessel
