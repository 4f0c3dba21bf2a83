// Luma interpolation at quarter-sample positions (H.264 8.4.2.2.1). The comments refer to samples by the letters of
// that clause.
#pragma once

#include <algorithm>
#include <type_traits>
#include <utility>

#include "codec/common/lanes.h"

namespace tessel::lanes {
namespace {

namespace quarter_sample {

inline constexpr int kMaxRows = 16;
inline constexpr int kTapsBefore = 2, kTapsAfter = 3;

// A vector for N samples of a row, or for as many as fit.
template <int N>
using Words = std::conditional_t<(N > 8), WidestWords, I16x8>;

// The six input values of the filter, from two before the sample to three after it.
template <typename V>
using Taps = std::array<V, 6>;

// Returns E - 5F + 20G + 20H - 5I + J, which is in the range -2550..10710 if the taps are samples.
template <typename V>
LANES_INLINE V SixTap(const Taps<V>& t) {
  return (t[0] + t[5]) + (((t[2] + t[3]) << 2) - (t[1] + t[4])) * 5;
}

template <typename V>
LANES_INLINE V HalfSample(V sum) {
  return ShiftRounded<5>(sum);
}

// Returns j, which is (SixTap(sums) + 512) >> 10. This stays within 16 bits, since it computes (a - 5b + 20c) >> 4 as
// ((((a - b) >> 2) + c - b) >> 2) + c.
template <typename V>
LANES_INLINE V CentreSample(const Taps<V>& sums) {
  const V a = sums[0] + sums[5], b = sums[1] + sums[4], c = sums[2] + sums[3];
  return ShiftRounded<6>((HalfSum((a - b) >> 2, c - b) >> 1) + c);
}

// Loads the taps along the row for W samples, or W sums, that begin at p.
template <int W, typename T>
LANES_INLINE Taps<Words<W>> AlongRow(const T* p) {
  Taps<Words<W>> taps;
  for (int i = -kTapsBefore; i <= kTapsAfter; ++i) {
    if constexpr (sizeof(T) == 1) {
      taps[kTapsBefore + i] = LoadSamples<W>(p + i);
    } else {
      taps[kTapsBefore + i] = LoadHalves<Words<W>, std::min(2 * W, 16)>(p + i, 8);
    }
  }
  return taps;
}

#ifdef TESSEL_AVX2_LANES
// Two loads of W bytes, one that begins with the first tap and one that ends with the last, contain all that a row
// needs. Returns the positions of taps First and First + 1 of each sample in these loads.
template <typename Bytes, int First, size_t... I>
constexpr Bytes TapPlaces(std::index_sequence<I...>) {
  constexpr auto place = [](size_t i) {
    const size_t column = i / 2 + i % 2 + First;
    constexpr size_t kSecondLoad = kTapsBefore + kTapsAfter;  // the first column of the second load
    if (sizeof(Bytes) == 32) return i < 16 ? column : column - kSecondLoad;
    return column < 8 ? column : 8 + column - kSecondLoad;
  };
  return Bytes{static_cast<uint8_t>(place(I))...};
}

template <int First, typename Bytes>
LANES_INLINE auto TwoTaps(Bytes row, int first_factor, int second_factor) {
  constexpr Bytes kPlaces = TapPlaces<Bytes, First>(std::make_index_sequence<sizeof(Bytes)>());
  return MultiplyAddBytes(Shuffle(row, kPlaces), ByteFactors(first_factor, second_factor));
}

template <int W>
LANES_INLINE Words<W> RowSums(const uint8_t* p) {
  const auto sums = [](auto row) { return TwoTaps<0>(row, 1, -5) + TwoTaps<2>(row, 20, 20) + TwoTaps<4>(row, -5, 1); };
  if constexpr (W == 16) return sums(LoadHalves<U8x32>(p - kTapsBefore, kTapsBefore + kTapsAfter));
  if constexpr (W == 8) return sums(ZipLow<8>(LoadBytes<8>(p - kTapsBefore), LoadBytes<8>(p + kTapsAfter)));
}
#else
template <int W>
LANES_INLINE Words<W> RowSums(const uint8_t* p) {
  return SixTap(AlongRow<W>(p));
}
#endif

// Processes the columns of one vector from top to bottom, with the taps in registers. Load(p) returns the values of a
// row, and use(y, taps) is called for each row of the block.
template <auto Load, typename Use>
LANES_INLINE void DownColumns(const uint8_t* src, ptrdiff_t step, int rows, Use use) {
  Taps<decltype(Load(src))> taps;
  src -= kTapsBefore * step;
  for (int i = 1; i < 6; ++i, src += step) taps[i] = Load(src);
  for (int y = 0; y < rows; ++y, src += step) {
    taps = {taps[1], taps[2], taps[3], taps[4], taps[5], Load(src)};
    use(y, taps);
  }
}

// Returns the sample at position `Quarter` in one direction. Position 2 is the half sample itself, 1 is the average of
// it and neighbour(0), and 3 is the average of it and neighbour(1).
template <int Quarter, typename Neighbour>
LANES_INLINE U8x16 Towards(U8x16 half, Neighbour neighbour) {
  if constexpr (Quarter == 2) return half;
  return Average(half, neighbour(Quarter / 2));
}

// --- The 16 positions ---

// Each function computes the positions for which its method is the fastest. `Right` and `Down` are the distances of a
// position from G in quarter samples.

// Position G.
template <int W, Store S>
void Copy(const uint8_t* src, uint8_t* dst, ptrdiff_t src_step, ptrdiff_t dst_step, int rows) {
  for (int y = 0; y < rows; ++y, src += src_step, dst += dst_step) StoreRow<W, S>(dst, LoadBytes<W>(src));
}

// Positions a, b and c.
template <int W, Store S, int Right>
void OnRow(const uint8_t* src, uint8_t* dst, ptrdiff_t src_step, ptrdiff_t dst_step, int rows) {
  for (int y = 0; y < rows; ++y, src += src_step, dst += dst_step) {
    const U8x16 b = PackRow<W>([&](int x) { return HalfSample(RowSums<W>(src + x)); });
    const auto full = [&](int side) { return LoadBytes<W>(src + side); };
    StoreRow<W, S>(dst, Towards<Right>(b, full));
  }
}

// Positions d, e, g, h, n, p and r. Except for h itself, each is the average of h or m and the nearest sample above or
// below it. That is a whole sample for d and n, and b or s for the others.
template <int W, Store S, int Right, int Down>
void OnColumn(const uint8_t* src, uint8_t* dst, ptrdiff_t src_step, ptrdiff_t dst_step, int rows) {
  constexpr int N = std::min(W, kWidestLanes);
  for (int x = 0; x < W; x += N, src += N, dst += N) {
    DownColumns<LoadSamples<N>>(src + Right / 2, src_step, rows, [&](int y, const auto& taps) {
      const auto neighbour = [&](int side) {
        const uint8_t* const row = src + (y + side) * src_step;
        return Right == 0 ? LoadBytes<N>(row) : Pack(HalfSample(RowSums<N>(row)));
      };
      StoreRow<N, S>(dst + y * dst_step, Towards<Down>(Pack(HalfSample(SixTap(taps))), neighbour));
    });
  }
}

// Positions f, j and q. The sums along the rows are needed for j as well as for b and s.
template <int W, Store S, int Down>
void CentreByRows(const uint8_t* src, uint8_t* dst, ptrdiff_t src_step, ptrdiff_t dst_step, int rows) {
  constexpr int N = std::min(W, kWidestLanes);
  for (int x = 0; x < W; x += N, src += N, dst += N) {
    DownColumns<RowSums<N>>(src, src_step, rows, [&](int y, const auto& sums) {
      const auto half = [&](int side) { return Pack(HalfSample(sums[kTapsBefore + side])); };
      StoreRow<N, S>(dst + y * dst_step, Towards<Down>(Pack(CentreSample(sums)), half));
    });
  }
}

// Positions i, j and k. The sums down the columns are needed for j as well as for h and m.
template <int W, Store S, int Right>
void CentreByColumns(const uint8_t* src, uint8_t* dst, ptrdiff_t src_step, ptrdiff_t dst_step, int rows) {
  constexpr int kColumns = kTapsBefore + W + kTapsAfter;
  constexpr int kLanes = sizeof(Words<W>) / sizeof(int16_t);
  int16_t sums[kMaxRows][kColumns];
  for (int strip = 0; strip < kColumns; strip += kLanes) {
    const int x = std::min(strip, kColumns - kLanes);  // the last strip overlaps the one before it
    const auto keep = [&](int y, const auto& taps) {
      const auto sum = SixTap(taps);
      std::memcpy(&sums[y][x], &sum, sizeof sum);
    };
    DownColumns<LoadSamples<kLanes>>(src + x - kTapsBefore, src_step, rows, keep);
  }
  for (int y = 0; y < rows; ++y, dst += dst_step) {
    const auto taps = [&](int x) { return AlongRow<W>(&sums[y][kTapsBefore + x]); };
    const U8x16 j = PackRow<W>([&](int x) { return CentreSample(taps(x)); });
    const auto half = [&](int side) {
      return PackRow<W>([&](int x) { return HalfSample(taps(x)[kTapsBefore + side]); });
    };
    StoreRow<W, S>(dst, Towards<Right>(j, half));
  }
}

// Returns the faster of the two functions that can compute j. With AVX2, the sums along the rows are cheaper, because
// it can multiply and add bytes.
template <int W, Store S>
constexpr auto Centre() {
  if constexpr (kWidestLanes > 8) return &CentreByRows<W, S, 2>;
  return &CentreByColumns<W, S, 2>;
}

// The functions, indexed by yFrac and xFrac. Blocks of the same width share their code, so that it fits in the
// processor's cache.
template <int W, Store S>
inline constexpr decltype(&Copy<W, S>) kPositions[4][4] = {
    {Copy<W, S>, OnRow<W, S, 1>, OnRow<W, S, 2>, OnRow<W, S, 3>},
    {OnColumn<W, S, 0, 1>, OnColumn<W, S, 1, 1>, CentreByRows<W, S, 1>, OnColumn<W, S, 3, 1>},
    {OnColumn<W, S, 0, 2>, CentreByColumns<W, S, 1>, Centre<W, S>(), CentreByColumns<W, S, 3>},
    {OnColumn<W, S, 0, 3>, OnColumn<W, S, 1, 3>, CentreByRows<W, S, 3>, OnColumn<W, S, 3, 3>},
};

}  // namespace quarter_sample

}  // namespace
}  // namespace tessel::lanes
