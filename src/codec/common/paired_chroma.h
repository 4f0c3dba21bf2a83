// Kernels for chroma planes with interleaved Cb and Cr samples, which the H.264 and SVAC decoders use.
#pragma once

#include <utility>

#include "codec/common/lanes.h"

namespace tessel::lanes {
namespace {

inline constexpr int kPair = 2;  // bytes from a sample to its right neighbour

#ifdef TESSEL_AVX2_LANES
// Loads 8 or 16 samples, each followed by its right neighbour.
template <int N>
LANES_INLINE auto WithRightNeighbours(const uint8_t* p) {
  // The second half is loaded from byte 2 on, so that nothing after the last neighbour is read.
  constexpr U8x32 kOrder = {0, 2, 1, 3, 2, 4,  3, 5,  4,  6,  5,  7,  6,  8,  7,  9,
                            6, 8, 7, 9, 8, 10, 9, 11, 10, 12, 11, 13, 12, 14, 13, 15};
  if constexpr (N == 16) return Shuffle(LoadHalves<U8x32>(p, kPair), kOrder);
  if constexpr (N == 8) return ZipLow<1>(LoadBytes<8>(p), LoadBytes<8>(p + kPair));
}
#endif

// Interpolates W x H samples of each component at mv.x, mv.y eighths of a sample from src (H.264 8.4.2.2.2).
template <int W, int H, Store S, typename Mv>
void ChromaMc(const uint8_t* src, uint8_t* dst, ptrdiff_t src_step, ptrdiff_t dst_step, Mv mv) {
  constexpr int kBytes = kPair * W;
  src += (mv.y >> 3) * src_step + kPair * (mv.x >> 3);
  const int dx = mv.x & 7, dy = mv.y & 7;
  if ((dx | dy) == 0) {  // true for most blocks of a fixed camera
    for (int y = 0; y < H; ++y) StoreRow<kBytes, S>(dst + y * dst_step, LoadBytes<kBytes>(src + y * src_step));
    return;
  }
#ifdef TESSEL_AVX2_LANES
  const int16_t upper = ByteFactors((8 - dx) * (8 - dy), dx * (8 - dy)), lower = ByteFactors((8 - dx) * dy, dx * dy);
  auto above = WithRightNeighbours<kBytes>(src);
  for (int y = 0; y < H; ++y, dst += dst_step) {
    const auto below = WithRightNeighbours<kBytes>(src += src_step);
    StoreRow<kBytes, S>(dst, Pack(ShiftRounded<6>(MultiplyAddBytes(above, upper) + MultiplyAddBytes(below, lower))));
    above = below;
  }
#else
  // Interpolate along each row first, since the result is needed for two rows of the block. The combined weights of
  // both steps add up to 64.
  const I16x8 left = Splat(8 - dx), right = Splat(dx), upper = Splat(8 - dy), lower = Splat(dy);
  const auto along_row = [&](int x) {
    return left * LoadSamples<kBytes>(src + x) + right * LoadSamples<kBytes>(src + x + kPair);
  };
  I16x8 above[2];
  for (int x = 0; x < kBytes; x += 8) above[x / 8] = along_row(x);
  for (int y = 0; y < H; ++y, dst += dst_step) {
    src += src_step;
    StoreRow<kBytes, S>(dst, PackRow<kBytes>([&](int x) {
                          const I16x8 below = along_row(x);
                          return (upper * std::exchange(above[x / 8], below) + lower * below + 32) >> 6;
                        }));
  }
#endif
}

// Splits interleaved chroma into two planes without gaps between rows.
inline void SplitChromaPlanes(const uint8_t* src, ptrdiff_t src_step, uint8_t* cb, uint8_t* cr, int pairs, int rows) {
  for (int y = 0; y < rows; ++y, src += src_step, cb += pairs, cr += pairs) {
    int x = 0;
    for (; x + 16 <= pairs; x += 16) {
      const auto first = LoadAs<U16x8>(src + 2 * x), second = LoadAs<U16x8>(src + 2 * x + 16);
      StoreBytes(cb + x, Pack((I16x8)(first & 0xFF), (I16x8)(second & 0xFF)));
      StoreBytes(cr + x, Pack((I16x8)(first >> 8), (I16x8)(second >> 8)));
    }
    for (; x < pairs; ++x) {
      cb[x] = src[2 * x];
      cr[x] = src[2 * x + 1];
    }
  }
}

}  // namespace
}  // namespace tessel::lanes
