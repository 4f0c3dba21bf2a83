// Weighted sample prediction (H.264 8.4.2.3.2). Chroma has weights for Cb and Cr in turn; luma repeats its one weight.
#include "codec/avc/kernels/avc_kernels.h"
#include "codec/avc/kernels/lanes.h"

namespace tessel {
namespace {

using namespace lanes;

enum class Plane { Luma, Chroma };

template <Plane P>
I16x8 ByColumn(const int32_t pair[2]) {
  const auto even = static_cast<int16_t>(pair[0]), odd = static_cast<int16_t>(pair[P == Plane::Chroma]);
  return I16x8{even, odd, even, odd, even, odd, even, odd};
}

// Products of conforming weights stay in 16 bits: |w| <= 128 and |w0 + w1| <= 128.
template <Plane P, int Bytes, int H>
void Weight(uint8_t* dst, ptrdiff_t step, const uint8_t* src, const AvcWeight& by) {
  constexpr int N = Bytes < 8 ? Bytes : 8;
  const I16x8 weight = ByColumn<P>(by.weight), offset = ByColumn<P>(by.offset);
  const int shift = by.log2_denom;
  const I16x8 round = Splat(shift > 0 ? 1 << (shift - 1) : 0);
  for (int y = 0; y < H; ++y, src += kAvcPredictionStep, dst += step) {
    for (int x = 0; x < Bytes; x += N) {
      StoreSamples<N>(dst + x, Add(Add(Mul(LoadSamples<N>(src + x), weight), round) >> shift, offset));
    }
  }
}

template <Plane P, int Bytes, int H>
void BiWeight(uint8_t* dst, ptrdiff_t step, const uint8_t* src0, const uint8_t* src1, const AvcBiWeight& by) {
  constexpr int N = Bytes < 8 ? Bytes : 8;
  const I16x8 weight0 = ByColumn<P>(by.weight[0]), weight1 = ByColumn<P>(by.weight[1]);
  const I16x8 offset = ByColumn<P>(by.offset), round = Splat(1 << by.log2_denom);
  const int shift = by.log2_denom + 1;
  for (int y = 0; y < H; ++y, src0 += kAvcPredictionStep, src1 += kAvcPredictionStep, dst += step) {
    for (int x = 0; x < Bytes; x += N) {
      const I16x8 sum = Add(Mul(LoadSamples<N>(src0 + x), weight0), Mul(LoadSamples<N>(src1 + x), weight1));
      StoreSamples<N>(dst + x, Add(Add(sum, round) >> shift, offset));
    }
  }
}

}  // namespace

void AvcInstallWeighting(AvcDspTable& t) {
  using enum Plane;
  t.AvcWeightLuma16x16 = Weight<Luma, 16, 16>, t.AvcBiWeightLuma16x16 = BiWeight<Luma, 16, 16>;
  t.AvcWeightLuma16x8 = Weight<Luma, 16, 8>, t.AvcBiWeightLuma16x8 = BiWeight<Luma, 16, 8>;
  t.AvcWeightLuma8x16 = Weight<Luma, 8, 16>, t.AvcBiWeightLuma8x16 = BiWeight<Luma, 8, 16>;
  t.AvcWeightLuma8x8 = Weight<Luma, 8, 8>, t.AvcBiWeightLuma8x8 = BiWeight<Luma, 8, 8>;
  t.AvcWeightLuma4x4 = Weight<Luma, 4, 4>, t.AvcBiWeightLuma4x4 = BiWeight<Luma, 4, 4>;
  t.AvcWeightChroma8x8 = Weight<Chroma, 16, 8>, t.AvcBiWeightChroma8x8 = BiWeight<Chroma, 16, 8>;
  t.AvcWeightChroma8x4 = Weight<Chroma, 16, 4>, t.AvcBiWeightChroma8x4 = BiWeight<Chroma, 16, 4>;
  t.AvcWeightChroma4x8 = Weight<Chroma, 8, 8>, t.AvcBiWeightChroma4x8 = BiWeight<Chroma, 8, 8>;
  t.AvcWeightChroma4x4 = Weight<Chroma, 8, 4>, t.AvcBiWeightChroma4x4 = BiWeight<Chroma, 8, 4>;
  t.AvcWeightChroma2x2 = Weight<Chroma, 4, 2>, t.AvcBiWeightChroma2x2 = BiWeight<Chroma, 4, 2>;
}

}  // namespace tessel
