// Motion compensation with half-sample precision, for MPEG-2 and MPEG-4.
#pragma once

#include "codec/common/lanes.h"

namespace tessel::lanes {
namespace {

namespace half_sample {

template <int W, Store S, bool HalfX, bool HalfY>
void PredictPlainly(const uint8_t* src, uint8_t* dst, ptrdiff_t step, int rows, bool round_down) {
  for (; rows > 0; --rows, src += step, dst += step) {
    const uint8_t* const below = HalfY ? src + step : src;
    for (int x = 0; x < W; ++x) {
      const int sample = (src[x] + src[x + HalfX] + below[x] + below[x + HalfX] + 2 - round_down) >> 2;
      dst[x] = static_cast<uint8_t>(S == Store::Avg ? (dst[x] + sample + 1) >> 1 : sample);
    }
  }
}

// Predicts N bytes of each row at once.
template <int N, Store S, bool HalfX, bool HalfY>
LANES_INLINE void PredictStrip(const uint8_t* src, uint8_t* dst, ptrdiff_t step, int rows, bool round_down) {
  const U8x16 down = SplatBytes(round_down);
  if constexpr (HalfX && HalfY) {
    // The average of two averages can be one too high, because each of them rounds up. The bits that they dropped show
    // where that has happened. To round down instead, the samples are inverted first and the result is inverted back.
    const U8x16 invert = -down;
    const auto along_row = [&](U8x16& odd) {
      const U8x16 left = LoadBytes<N>(src), right = LoadBytes<N>(src + 1);
      odd = left ^ right;
      return Average(left ^ invert, right ^ invert);
    };
    U8x16 odd_above, odd_below, above = along_row(odd_above);
    for (; rows > 0; --rows, dst += step) {
      src += step;
      const U8x16 below = along_row(odd_below);
      StoreRow<N, S>(dst, (Average(above, below) - ((odd_above | odd_below) & (above ^ below) & 1)) ^ invert);
      above = below;
      odd_above = odd_below;
    }
  } else {
    for (; rows > 0; --rows, src += step, dst += step) {
      U8x16 samples = LoadBytes<N>(src);
      if constexpr (HalfX || HalfY) {
        const U8x16 next = LoadBytes<N>(src + (HalfX ? 1 : step));
        samples = Average(samples, next) - ((samples ^ next) & down);
      }
      StoreRow<N, S>(dst, samples);
    }
  }
}

template <int W, Store S, int Lanes, bool HalfX, bool HalfY>
LANES_INLINE void Predict(const uint8_t* src, uint8_t* dst, ptrdiff_t step, int rows, bool round_down) {
  if constexpr (Lanes == kPlainLoops) {
    PredictPlainly<W, S, HalfX, HalfY>(src, dst, step, rows, round_down);
  } else {
    constexpr int kStrip = W < 2 * Lanes ? W : 2 * Lanes;
    for (int x = 0; x < W; x += kStrip) PredictStrip<kStrip, S, HalfX, HalfY>(src + x, dst + x, step, rows, round_down);
  }
}

}  // namespace half_sample

// Predicts a block of W x rows samples, where W is 8 or 16. An extra column is only read with half_x, and an extra row
// only with half_y. `round_down` is MPEG-4's rounding control, which does not affect the average with dst.
template <int W, Store S, int Lanes>
LANES_INLINE void PredictHalfSample(const uint8_t* src, uint8_t* dst, ptrdiff_t step, int rows, bool half_x,
                                    bool half_y, bool round_down = false) {
  using half_sample::Predict;
  if (!half_x && !half_y) return Predict<W, S, Lanes, false, false>(src, dst, step, rows, round_down);
  if (!half_y) return Predict<W, S, Lanes, true, false>(src, dst, step, rows, round_down);
  if (!half_x) return Predict<W, S, Lanes, false, true>(src, dst, step, rows, round_down);
  Predict<W, S, Lanes, true, true>(src, dst, step, rows, round_down);
}

}  // namespace
}  // namespace tessel::lanes
