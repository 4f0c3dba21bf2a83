// Weighted sample prediction (H.264 8.4.2.3.2).
#pragma once

#include "codec/avc/kernels/avc_dsp.h"
#include "codec/common/lanes.h"

namespace tessel {
namespace {

using namespace lanes;

// The kind of a plane. The value is the number of components that alternate in its rows.
enum Plane { kLuma = 1, kChroma = 2 };

template <Plane P>
LANES_INLINE WidestWords ByColumn(const int32_t by_component[2]) {
  return InEachHalf<WidestWords>(SplatPair(by_component[0], by_component[P - 1]));
}

// Writes H rows of weighted samples. `weighted` is called with a function that loads a vector of samples from a
// prediction, and returns their weighted values. Each half of a vector holds samples of a different row.
template <int Bytes, int H, typename Weighted>
LANES_INLINE void WeightRows(uint8_t* dst, ptrdiff_t step, Weighted weighted) {
  constexpr int kRows = kHalvesOf<WidestBytes>;
  for (int y = 0; y < H; y += kRows, dst += kRows * step) {
    const auto rows = [y](const uint8_t* src) {
      return LoadHalves<WidestBytes, Bytes>(src + y * kAvcPredictionStep, kAvcPredictionStep);
    };
    const WidestWords left = weighted([&](const uint8_t* src) { return WidenLow(rows(src)); });
    const WidestWords right = Bytes == 16 ? weighted([&](const uint8_t* src) { return WidenHigh(rows(src)); }) : left;
    StoreHalves<Bytes>(dst, step, Pack(left, right));
  }
}

// Weights W x H samples of each component. The product of a sample and a weight just fits in 16 bits, even with
// rounding and offset.
template <Plane P, int W, int H>
void Weight(uint8_t* dst, ptrdiff_t step, const uint8_t* src, const AvcWeight& by) {
  const int shift = by.log2_denom;
  const WidestWords weight = ByColumn<P>(by.weight), offset = ByColumn<P>(by.offset);
  const WidestWords round = InEachHalf<WidestWords>(Splat(1 << shift >> 1));
  WeightRows<P * W, H>(dst, step,
                       [&](auto samples) { return Add(Add(Mul(samples(src), weight), round) >> shift, offset); });
}

// Weights W x H samples of each component from two predictions. The sum of two products doesn't fit in 16 bits, so it
// is halved as it is computed. Adding the rounding term to a product could overflow, so it is subtracted instead, and
// the offset compensates for that.
template <Plane P, int W, int H>
void BiWeight(uint8_t* dst, ptrdiff_t step, const uint8_t* src0, const uint8_t* src1, const AvcBiWeight& by) {
  const int shift = by.log2_denom;
  const WidestWords weight0 = ByColumn<P>(by.weight[0]), weight1 = ByColumn<P>(by.weight[1]);
  const WidestWords offset = ByColumn<P>(by.offset) + 1, round = InEachHalf<WidestWords>(Splat(1 << shift));
  WeightRows<P * W, H>(dst, step, [&](auto samples) {
    return Add(HalfSum(Sub(Mul(samples(src0), weight0), round), Mul(samples(src1), weight1)) >> shift, offset);
  });
}

}  // namespace
}  // namespace tessel
