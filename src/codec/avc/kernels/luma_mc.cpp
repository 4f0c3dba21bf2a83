// Luma interpolation at quarter-sample positions (H.264 8.4.2.2.1).
#include "codec/avc/kernels/avc_kernels.h"
#include "codec/avc/kernels/lanes.h"

namespace tessel {
namespace {

using namespace lanes;

enum class Store { Put, Avg };

// Where a prediction goes. A quarter sample is the average of two others: the one that is there already comes from
// `other`, if set, as soon as its partner is known.
struct Target {
  uint8_t* at;
  ptrdiff_t step;
  const uint8_t* other = nullptr;
  ptrdiff_t other_step = 0;

  Target Column(int x) const { return {at + x, step, other == nullptr ? nullptr : other + x, other_step}; }
  void NextRow() { at += step, other += other_step; }

  template <int N, Store S>
  void Write(U8x16 samples) const {
    if (other != nullptr) samples = Average(samples, LoadBytes<N>(other));
    if constexpr (S == Store::Avg) samples = Average(samples, LoadBytes<N>(at));
    std::memcpy(at, &samples, N);
  }
};

// E - 5F + 20G + 20H - 5I + J; -2550..10710 for samples.
I16x8 SixTap(I16x8 e, I16x8 f, I16x8 g, I16x8 h, I16x8 i, I16x8 j) {
  const I16x8 t = ((g + h) << 2) - (f + i);
  return (e + j) + t + (t << 2);
}

I16x8 Rounded(I16x8 sum) { return (sum + 16) >> 5; }

// The same weights over such sums, (j1 + 512) >> 10 without leaving 16 bits: (a - 5b + 20c) >> 4 is
// ((((a - b) >> 2) + c - b) >> 2) + c, and the inner sum is halved without its carry.
I16x8 RoundedSixTap(I16x8 a, I16x8 b, I16x8 c, I16x8 d, I16x8 e, I16x8 f) {
  const I16x8 outer = a + f, middle = b + e, inner = c + d;
  const I16x8 x = (outer - middle) >> 2, y = inner - middle;
  return ((((x & y) + ((x ^ y) >> 1)) >> 1) + inner + 32) >> 6;
}

template <int N>
I16x8 SixTapRow(const uint8_t* p) {
  return SixTap(LoadSamples<N>(p - 2), LoadSamples<N>(p - 1), LoadSamples<N>(p), LoadSamples<N>(p + 1),
                LoadSamples<N>(p + 2), LoadSamples<N>(p + 3));
}

template <int W, Store S>
void Full(const uint8_t* src, ptrdiff_t step, uint8_t* dst, ptrdiff_t dst_step, int rows) {
  for (int y = 0; y < rows; ++y, src += step, dst += dst_step) Target{dst, dst_step}.Write<W, S>(LoadBytes<W>(src));
}

template <int W, Store S>
void HalfRight(const uint8_t* src, ptrdiff_t step, Target dst, int rows) {
  constexpr int N = W < 8 ? W : 8;
  for (int y = 0; y < rows; ++y, src += step, dst.NextRow()) {
    const I16x8 first = Rounded(SixTapRow<N>(src));
    dst.Write<W, S>(Pack(first, W == 16 ? Rounded(SixTapRow<N>(src + W - N)) : first));
  }
}

// Walks down strips of up to 8 columns with six of their rows in registers. load(p) gives a row, filter(six rows) the
// samples between the third and the fourth.
template <int W, Store S, typename Load, typename Filter>
void DownStrips(const uint8_t* src, ptrdiff_t step, Target dst, int rows, Load load, Filter filter) {
  constexpr int N = W < 8 ? W : 8;
  for (int x = 0; x < W; x += N) {
    const uint8_t* p = src + x;
    Target to = dst.Column(x);
    I16x8 a = load(p - 2 * step), b = load(p - step), c = load(p), d = load(p + step), e = load(p + 2 * step);
    p += 3 * step;
    for (int y = 0; y < rows; ++y, p += step, to.NextRow()) {
      const I16x8 f = load(p);
      to.template Write<N, S>(filter(a, b, c, d, e, f));
      a = b, b = c, c = d, d = e, e = f;
    }
  }
}

template <int W, Store S>
void HalfDown(const uint8_t* src, ptrdiff_t step, Target dst, int rows) {
  DownStrips<W, S>(src, step, dst, rows, LoadSamples < W < 8 ? W : 8 >, [](auto... six) {
    const I16x8 half = Rounded(SixTap(six...));
    return Pack(half, half);
  });
}

// The half sample in the middle; its quarter neighbours above and below need the half samples of a row, which are at
// hand here: quarter 1 those of the upper row, 3 of the lower one, 2 none.
template <int W, Store S>
void Centre(const uint8_t* src, ptrdiff_t step, Target dst, int rows, int quarter) {
  const auto load = SixTapRow < W < 8 ? W : 8 > ;
  const auto centre = [](auto... six) {
    const I16x8 half = RoundedSixTap(six...);
    return Pack(half, half);
  };
  if (quarter == 2) return DownStrips<W, S>(src, step, dst, rows, load, centre);
  DownStrips<W, S>(src, step, dst, rows, load, [&](I16x8 a, I16x8 b, I16x8 c, I16x8 d, I16x8 e, I16x8 f) {
    const I16x8 near = Rounded(quarter == 1 ? c : d);
    return Average(centre(a, b, c, d, e, f), Pack(near, near));
  });
}

template <int W, Store S>
[[gnu::noinline, gnu::noclone]] void Predict(const uint8_t* src, uint8_t* at, ptrdiff_t step, ptrdiff_t at_step,
                                             AvcMv mv, int rows) {
  src += (mv.y >> 2) * step + (mv.x >> 2);
  const int right = mv.x & 3, down = mv.y & 3;
  const uint8_t* const right_column = src + (right == 3);
  const uint8_t* const lower_row = src + (down == 3) * step;
  if (right == 0 && down == 0) return Full<W, S>(src, step, at, at_step, rows);
  Target dst{at, at_step};
  if (down == 0) {
    if (right != 2) dst.other = right_column, dst.other_step = step;
    return HalfRight<W, S>(src, step, dst, rows);
  }
  if (right == 0) {
    if (down != 2) dst.other = lower_row, dst.other_step = step;
    return HalfDown<W, S>(src, step, dst, rows);
  }
  if (right == 2) return Centre<W, S>(src, step, dst, rows, down);
  // Between two half samples, one of them that of a column.
  uint8_t half[16 * W];
  dst.other = half, dst.other_step = W;
  if (down == 2) {
    HalfDown<W, Store::Put>(right_column, step, {half, W}, rows);
    return Centre<W, S>(src, step, dst, rows, 2);
  }
  HalfRight<W, Store::Put>(lower_row, step, {half, W}, rows);
  HalfDown<W, S>(right_column, step, dst, rows);
}

template <int W, int H, Store S>
void LumaMc(const uint8_t* src, uint8_t* dst, ptrdiff_t src_step, ptrdiff_t dst_step, AvcMv mv) {
  Predict<W, S>(src, dst, src_step, dst_step, mv, H);
}

}  // namespace

void AvcInstallLumaMc(AvcDspTable& t) {
  t.AvcLumaMc16x16Put = LumaMc<16, 16, Store::Put>, t.AvcLumaMc16x16Avg = LumaMc<16, 16, Store::Avg>;
  t.AvcLumaMc16x8Put = LumaMc<16, 8, Store::Put>, t.AvcLumaMc16x8Avg = LumaMc<16, 8, Store::Avg>;
  t.AvcLumaMc8x16Put = LumaMc<8, 16, Store::Put>, t.AvcLumaMc8x16Avg = LumaMc<8, 16, Store::Avg>;
  t.AvcLumaMc8x8Put = LumaMc<8, 8, Store::Put>, t.AvcLumaMc8x8Avg = LumaMc<8, 8, Store::Avg>;
  t.AvcLumaMc4x4Put = LumaMc<4, 4, Store::Put>, t.AvcLumaMc4x4Avg = LumaMc<4, 4, Store::Avg>;
}

}  // namespace tessel
