// Filters for the pictures that the MPEG-4 decoder returns: deblocking, which is close to ISO/IEC 14496-2 F.3.1, and
// deinterlacing. The same deblocking code works on an int, for one line, and on lanes, for eight lines. It therefore
// uses ?: instead of branches.
#pragma once

#include <algorithm>

#include "codec/common/lanes.h"

namespace tessel::lanes {
namespace {

template <typename V>
using EdgeWindow = std::array<V, 10>;  // samples across an edge, which is between [4] and [5]

template <typename V>
V Magnitude(V v) {
  return Max(v, -v);
}

// Filters a flat line with nine taps. On each side, the inner eight samples are continued with copies of one of the two
// outermost samples.
template <typename V>
LANES_INLINE EdgeWindow<V> DcOffsetMode(const EdgeWindow<V>& v, V quantiser) {
  const V left = Magnitude(v[1] - v[0]) < quantiser ? v[0] : v[1];
  const V right = Magnitude(v[8] - v[9]) < quantiser ? v[9] : v[8];
  const auto p = [&](int m) { return m < 1 ? left : m > 8 ? right : v[m]; };
  V lowest = v[1], highest = v[1];
  for (int n = 2; n <= 8; ++n) {
    lowest = Min(lowest, v[n]);
    highest = Max(highest, v[n]);
  }
  EdgeWindow<V> out = v;
  for (int n = 1; n <= 8; ++n) {
    const V sum =
        p(n - 4) + p(n - 3) + 2 * (p(n - 2) + p(n - 1) + 2 * p(n) + p(n + 1) + p(n + 2)) + p(n + 3) + p(n + 4);
    out[n] = highest - lowest < 2 * quantiser ? (sum + 8) >> 4 : v[n];
  }
  return out;
}

// Moves the two samples at the edge towards each other, if the edge stands out from the detail on both sides of it.
template <typename V>
LANES_INLINE EdgeWindow<V> DefaultMode(const EdgeWindow<V>& v, V quantiser) {
  const auto detail = [&](int k) { return 2 * (v[k] - v[k + 3]) + 5 * (v[k + 2] - v[k + 1]); };
  const V at_edge = detail(3), smallest = Min(Magnitude(at_edge), Min(Magnitude(detail(1)), Magnitude(detail(5))));
  const V wanted = (5 * ((at_edge > 0 ? smallest : -smallest) - at_edge) + 32) >> 6;
  const V limit = Magnitude(v[4] - v[5]) < quantiser ? (v[4] - v[5]) / 2 : V{};
  const V change = Min(Max(wanted, Min(limit, V{})), Max(limit, V{}));
  EdgeWindow<V> out = v;
  out[4] -= change;
  out[5] += change;
  return out;
}

// Smooths the line with three taps, up to its first step.
template <typename V>
LANES_INLINE EdgeWindow<V> SmoothingMode(const EdgeWindow<V>& v, V quantiser) {
  const auto step = [&](int k) { return Magnitude(v[k] - v[k + 1]) > quantiser + 2; };
  EdgeWindow<V> out = v;
  auto passed_step = step(0);
  for (int n = 1; n <= 8; ++n) {
    passed_step |= step(n);
    const V three_taps = (v[n - 1] + 2 * v[n] + v[n + 1]) >> 2;
    const V smoothed = n == 8 ? three_taps : step(n + 1) ? (v[n - 1] + v[n]) >> 1 : three_taps;
    out[n] = passed_step ? v[n] : smoothed;
  }
  return out;
}

template <typename V>
EdgeWindow<V> Mpeg4DeblockLine(const EdgeWindow<V>& v, V quantiser, bool smooth) {
  V equal_pairs{};
  for (int k = 0; k < 8; ++k) equal_pairs += Magnitude(v[k] - v[k + 1]) < 2 ? V{} + 1 : V{};
  const EdgeWindow<V> flat = DcOffsetMode(v, quantiser);
  EdgeWindow<V> out = smooth ? SmoothingMode(v, quantiser) : DefaultMode(v, quantiser);
  for (int n = 1; n <= 8; ++n) out[n] = equal_pairs >= 6 ? flat[n] : out[n];
  return out;
}

inline void DeblockPlainly(uint8_t* p, ptrdiff_t across, ptrdiff_t along, int quantiser, bool smooth) {
  for (int line = 0; line < 8; ++line, p += along) {
    EdgeWindow<int> window;
    for (int k = 0; k < 10; ++k) window[k] = p[(k - 5) * across];
    window = Mpeg4DeblockLine(window, quantiser, smooth);
    for (int k = 1; k <= 8; ++k) p[(k - 5) * across] = static_cast<uint8_t>(window[k]);
  }
}

template <int Lanes>
void DeblockHorizontalEdge(uint8_t* p, ptrdiff_t pitch, int quantiser, bool smooth) {
  if (Lanes == kPlainLoops) return DeblockPlainly(p, pitch, 1, quantiser, smooth);
  EdgeWindow<I16x8> window;
  for (int k = 0; k < 10; ++k) window[k] = LoadSamples<8>(p + (k - 5) * pitch);
  window = Mpeg4DeblockLine(window, Splat(quantiser), smooth);
  for (int k = 1; k <= 8; ++k) StoreBytes<8>(p + (k - 5) * pitch, Pack(window[k]));
}

template <int Lanes>
void DeblockVerticalEdge(uint8_t* p, ptrdiff_t pitch, int quantiser, bool smooth) {
  if (Lanes == kPlainLoops) return DeblockPlainly(p, 1, pitch, quantiser, smooth);
  EdgeWindow<I16x8> window{};
  std::array<I16x8, 8> inner;
  for (int y = 0; y < 8; ++y) {
    inner[y] = LoadSamples<8>(p + y * pitch - 4);
    window[0][y] = p[y * pitch - 5];
    window[9][y] = p[y * pitch + 4];
  }
  std::ranges::copy(Riffle<2, 3>(inner), &window[1]);
  window = Mpeg4DeblockLine(window, Splat(quantiser), smooth);
  std::copy_n(&window[1], 8, inner.begin());
  inner = Riffle<2, 3>(inner);
  for (int y = 0; y < 8; ++y) StoreBytes<8>(p + y * pitch - 4, Pack(inner[y]));
}

// Interleaves two fields, and filters one of them. Each of its rows becomes the weighted sum of the five nearest rows,
// with weights of -5, 8, 10, 8 and -5 sixteenths. The outermost rows of the picture are not filtered.
template <int Lanes>
void DeinterlaceFrame(const uint8_t* top, const uint8_t* bottom, uint8_t* dst, int width, int height,
                      ptrdiff_t src_pitch, ptrdiff_t dst_pitch, bool filter_top) {
  const auto row = [&](int y) { return (y % 2 ? bottom : top) + y / 2 * src_pitch; };
  const auto filter = [](auto s) { return (5 * (2 * s(0) - s(-2) - s(2)) + 8 * (s(-1) + s(1))) >> 4; };
  for (int y = 0; y < height && width > 0; ++y, dst += dst_pitch) {
    if (y % 2 == filter_top || y < 2 || y + 2 >= height) {
      std::memmove(dst, row(y), width);
      continue;
    }
    int x = 0;
    for (; Lanes != kPlainLoops && x + 8 <= width; x += 8) {
      StoreBytes<8>(dst + x, Pack(filter([&](int k) { return LoadSamples<8>(row(y + k) + x); })));
    }
    for (; x < width; ++x) {
      dst[x] = static_cast<uint8_t>(std::clamp(filter([&](int k) -> int { return row(y + k)[x]; }), 0, 255));
    }
  }
}

}  // namespace
}  // namespace tessel::lanes
