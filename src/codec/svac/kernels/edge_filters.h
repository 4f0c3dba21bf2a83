// The loop filter for one edge. It is built like that of H.264, but has different weights and only three strengths.
#pragma once

#include <algorithm>

#include "codec/common/lanes.h"
#include "codec/svac/kernels/svac_kernels.h"

namespace tessel {
namespace {

using namespace lanes;

constexpr int kStrong = 3;

constexpr uint8_t deblockTc0Table[56] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1,
                                         1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2, 2, 2, 2, 2,
                                         3, 3, 3, 3, 3, 3, 3, 4, 4, 4, 5, 5, 5, 6, 6, 6, 7, 7};

struct Limits {
  int alpha, beta, tc0;
};

// --- Eight lines at once ---
//
// A comparison of vectors is -1 in the lanes for which it is true, otherwise 0.

using Lines = std::array<I16x8, 8>;  // p3 p2 p1 p0 q0 q1 q2 q3

LANES_INLINE I16x8 Distance(I16x8 a, I16x8 b) { return Max(a - b, b - a); }
LANES_INLINE I16x8 Bounded(I16x8 v, I16x8 bound) { return Min(Max(v, -bound), bound); }

// Filters eight lines. The caller must clip the samples, which Pack() does. Returns false if no line has changed.
template <bool Luma>
LANES_INLINE bool FilterLines(Lines& lines, bool strong, const Limits& limits) {
  const auto [p3, p2, p1, p0, q0, q1, q2, q3] = lines;
  const I16x8 beta = Splat(limits.beta), gap = Distance(p0, q0);
  const I16x8 filtered = (gap < Splat(limits.alpha)) & (Max(Distance(p1, p0), Distance(q1, q0)) < beta);
  if (!Any(filtered)) return false;
  const I16x8 flat_p = filtered & (Distance(p2, p0) < beta), flat_q = filtered & (Distance(q2, q0) < beta);
  if (strong) {
    const I16x8 small = gap < Splat((limits.alpha >> 2) + 2);
    const auto side = [&](I16x8 flat, I16x8& s0, I16x8& s1, I16x8& s2, I16x8 s3, I16x8 other0, I16x8 other1) {
      const I16x8 inner = s2 + s1 + s0 + other0 + 2, weak = filtered ? (2 * s1 + s0 + other1 + 2) >> 2 : s0;
      s0 = flat ? (inner + 2 * s0 + other0 + other1 + 2) >> 3 : weak;
      if (!Luma) return;
      s2 = flat ? (inner + 2 * s3 + s2 + s1 + 2) >> 3 : s2;
      s1 = flat ? inner >> 2 : s1;
    };
    side(flat_p & small, lines[3], lines[2], lines[1], p3, q0, q1);
    side(flat_q & small, lines[4], lines[5], lines[6], q3, p0, p1);
    return true;
  }
  const I16x8 tc0 = Splat(limits.tc0), tc = Luma ? tc0 - flat_p - flat_q : tc0 + 1;
  const I16x8 delta = filtered & Bounded((4 * (q0 - p0) + p1 - q1 + 4) >> 3, tc);
  lines[3] += delta;
  lines[4] -= delta;
  if (!Luma) return true;
  lines[2] += flat_p & Bounded(((p3 + p2 + p0 + q0 + 2) >> 2) - p1, tc0);
  lines[5] += flat_q & Bounded(((q3 + q2 + q0 + p0 + 2) >> 2) - q1, tc0);
  return true;
}

template <bool Luma>
LANES_INLINE void HorizontalHalf(uint8_t* pix, ptrdiff_t stride, bool strong, const Limits& limits) {
  Lines lines;
  for (int i = 0; i < 8; ++i) lines[i] = LoadSamples<8>(pix + (i - 4) * stride);
  if (!FilterLines<Luma>(lines, strong, limits)) return;
  for (int i = -3; i < 3; ++i) {
    const int from_edge = i < 0 ? -1 - i : i;
    if (from_edge == 0 || (Luma && (from_edge == 1 || strong))) StoreBytes<8>(pix + i * stride, Pack(lines[i + 4]));
  }
}

// Filters half of a vertical edge. Eight rows of eight luma samples, or four rows of eight Cb, Cr pairs, are transposed
// first, so that each column fills half a vector.
template <bool Luma>
LANES_INLINE void VerticalHalf(uint8_t* pix, ptrdiff_t stride, bool strong, const Limits& limits) {
  constexpr int kUnit = Luma ? 1 : 2;
  pix -= 4 * kUnit;
  std::array<U8x16, 4> deck;
  for (int y = 0; y < 4; ++y) {
    const uint8_t* const row = pix + y * stride;
    deck[y] = Luma ? ZipLow<1>(LoadBytes<8>(row), LoadBytes<8>(row + 4 * stride)) : LoadBytes(row);
  }
  deck = Riffle<kUnit, 2>(deck);
  Lines lines;
  for (int i = 0; i < 4; ++i) {
    lines[2 * i] = WidenLow(deck[i]);
    lines[2 * i + 1] = WidenHigh(deck[i]);
  }
  if (!FilterLines<Luma>(lines, strong, limits)) return;
  for (int i = 0; i < 4; ++i) deck[i] = Pack(lines[2 * i], lines[2 * i + 1]);
  deck = Riffle<kUnit, 3>(deck);
  for (int i = 0; i < 4; ++i) {
    StoreBytes<8 * kUnit>(pix + 2 / kUnit * i * stride, deck[i]);
    if (Luma) StoreBytes<8>(pix + (2 * i + 1) * stride, ShiftDown<8>(deck[i]));
  }
}

// --- The kernels ---

template <bool Luma, bool Vertical>
void FilterEdge(uint8_t* pix, ptrdiff_t stride, int alpha, int beta, int index_a, int bs0, int bs1, int bit_depth) {
  constexpr auto kHalf = Vertical ? VerticalHalf<Luma> : HorizontalHalf<Luma>;
  const bool strong = bs0 == kStrong;
#pragma GCC unroll 1
  for (int half = 0; half < 2; ++half, pix += !Vertical ? 8 : Luma ? 8 * stride : 4 * stride) {
    const int strength = half == 0 || strong ? bs0 : bs1;
    if (strength == 0) continue;
    const int tc0 = deblockTc0Table[std::clamp(index_a + strength - 1, 0, 55)] << (bit_depth - 8);
    kHalf(pix, stride, strong, {alpha, beta, tc0});
  }
}

inline void InstallEdgeFilters(SvacKernelTable& table) {
  table.deblockLumaV = FilterEdge<true, true>;
  table.deblockLumaH = FilterEdge<true, false>;
  table.deblockChromaV = FilterEdge<false, true>;
  table.deblockChromaH = FilterEdge<false, false>;
}

}  // namespace
}  // namespace tessel
