// Interpolates luma at quarter samples and chroma at eighths. Nothing is rounded between the two directions, so either
// one can be filtered first.
#pragma once

#include <utility>

#include "codec/common/paired_chroma.h"
#include "codec/svac/kernels/svac_kernels.h"

namespace tessel {
namespace {

using namespace lanes;

constexpr int kHalf = 2;

// Whether both fractions are odd. The result is then the mean of the centre position and the nearest whole sample.
constexpr bool IsDiagonal(int dx, int dy) { return dx % 2 != 0 && dy % 2 != 0; }

// --- Eight samples at once ---
//
// at(i) returns the eight samples at offset i in the direction of the filter.

template <typename At>
LANES_INLINE I16x8 Half(At at) {
  return 5 * (at(0) + at(1)) - at(-1) - at(2);
}

// Returns the values `near`, `far` and `rest` for a quarter filter, which computes 96 * near + 42 * far - rest. For
// three quarters, the filter is mirrored.
template <int Fraction, typename At>
LANES_INLINE std::array<I16x8, 3> QuarterParts(At at) {
  const auto tap = [&at](int i) { return at(Fraction == 1 ? i : 1 - i); };
  return {tap(0), tap(1), tap(-2) + 2 * tap(-1) + 7 * tap(2)};
}

// Returns (sum + 64) >> 7 for sums from -10,240 to 55,000, which may have wrapped around. With an offset, they fit into
// an unsigned 16-bit number.
LANES_INLINE I16x8 RoundWide(I16x8 sum) { return (I16x8)(((U16x8)sum + (80 * 128 + 64)) >> 7) - 80; }

template <int Fraction, typename At>
LANES_INLINE I16x8 FilterSamples(At at) {
  if constexpr (Fraction == kHalf) return (Half(at) + 4) >> 3;
  const auto [near, far, rest] = QuarterParts<Fraction>(at);
  return RoundWide(Add(96 * near, 42 * far - rest));
}

// Applies the second filter to sums of the half filter.
template <int Fraction, typename At>
LANES_INLINE I16x8 FilterHalves(At at) {
  if constexpr (Fraction == kHalf) return (Half(at) + 32) >> 6;
  const auto [near, far, rest] = QuarterParts<Fraction>(at);
  const I16x8 weights = SplatPair(96, 42), small = 512 - rest;
  return PackSigned((MultiplyAdd(ZipLow<2>(near, far), weights) + ((I32x4)ZipLow<2>(small, small) >> 16)) >> 10,
                    (MultiplyAdd(ZipHigh<2>(near, far), weights) + ((I32x4)ZipHigh<2>(small, small) >> 16)) >> 10);
}

// Predicts an 8x8 block. If the half filter is used, it runs first, because its sums fit into 16 bits.
template <int Dx, int Dy, Store S>
void Luma8x8(uint8_t* dst, const uint8_t* src, ptrdiff_t stride) {
  const auto samples = [=](int x, int y) { return LoadSamples<8>(src + y * stride + x); };
  const auto store = [=](int y, I16x8 row) { StoreRow<8, S>(dst + y * stride, Pack(row)); };
  if constexpr (Dy == 0) {
    for (int y = 0; y < 8; ++y) store(y, FilterSamples<Dx>([&](int i) { return samples(i, y); }));
  } else if constexpr (Dy == kHalf && Dx % 2 != 0) {
    int16_t halves[8][16];  // columns -2 to 10
    for (int y = 0; y < 8; ++y) {
      for (const int x : {-2, 3}) StoreBytes(&halves[y][x + 2], (U8x16)Half([&](int i) { return samples(x, y + i); }));
    }
    for (int y = 0; y < 8; ++y) store(y, FilterHalves<Dx>([&](int i) { return LoadAs<I16x8>(&halves[y][i + 2]); }));
  } else {
    constexpr bool kDiagonal = IsDiagonal(Dx, Dy);
    constexpr int kFirst = Dy == 1 && !kDiagonal ? -2 : -1, kLast = Dy == 3 && !kDiagonal ? 10 : 9;
    I16x8 rows[kLast - kFirst + 1];
    for (int y = kFirst; y <= kLast; ++y)
      rows[y - kFirst] = Dx == 0 ? samples(0, y) : Half([&](int i) { return samples(i, y); });
    for (int y = 0; y < 8; ++y) {
      const auto at = [&](int i) { return rows[y + i - kFirst]; };
      if constexpr (kDiagonal) {
        store(y, RoundWide(Add(Half(at), samples(Dx / 2, y + Dy / 2) << 6)));
      } else {
        store(y, Dx == 0 ? FilterSamples<Dy>(at) : FilterHalves<Dy>(at));
      }
    }
  }
}

// --- The kernels ---

template <int N, Store S, int Entry>
void LumaMc(uint8_t* dst, const uint8_t* src, ptrdiff_t stride) {
  if constexpr (Entry == 0) {
    for (int y = 0; y < N; ++y) StoreRow<N, S>(dst + y * stride, LoadBytes<N>(src + y * stride));
  } else {
    for (int y = 0; y < N; y += 8) {
      for (int x = 0; x < N; x += 8)
        Luma8x8<Entry % 4, Entry / 4, S>(dst + y * stride + x, src + y * stride + x, stride);
    }
  }
}

template <int N, Store S>
void ChromaEntry(const uint8_t* src, uint8_t* dst, ptrdiff_t stride, SvacVector mv) {
  mv.x &= 7;
  mv.y &= 7;
  ChromaMc<N, N, S>(src, dst, stride, stride, mv);
}

template <int... Entry>
void InstallInterpolation(SvacKernelTable& table, std::integer_sequence<int, Entry...>) {
  table.lumaPut8 = {LumaMc<8, Store::Put, Entry>...};
  table.lumaAvg8 = {LumaMc<8, Store::Avg, Entry>...};
  table.lumaPut16 = {LumaMc<16, Store::Put, Entry>...};
  table.lumaAvg16 = {LumaMc<16, Store::Avg, Entry>...};
  table.chromaPut4 = ChromaEntry<4, Store::Put>;
  table.chromaAvg4 = ChromaEntry<4, Store::Avg>;
  table.chromaPut8 = ChromaEntry<8, Store::Put>;
  table.chromaAvg8 = ChromaEntry<8, Store::Avg>;
}

inline void InstallInterpolation(SvacKernelTable& table) {
  InstallInterpolation(table, std::make_integer_sequence<int, 16>());
}

}  // namespace
}  // namespace tessel
