// Chroma interpolation at eighth-sample positions (H.264 8.4.2.2.2), both components of the interleaved plane at once.
#include <utility>

#include "codec/avc/kernels/avc_kernels.h"
#include "codec/avc/kernels/lanes.h"

namespace tessel {
namespace {

using namespace lanes;

constexpr int kPair = 2;  // bytes from a sample to its right neighbour

// W x H samples of each component.
template <int W, int H, Store S>
void ChromaMc(const uint8_t* src, uint8_t* dst, ptrdiff_t src_step, ptrdiff_t dst_step, AvcMv mv) {
  constexpr int kBytes = kPair * W;
  src += (mv.y >> 3) * src_step + kPair * (mv.x >> 3);
  const int dx = mv.x & 7, dy = mv.y & 7;
  if ((dx | dy) == 0) {  // most of what a fixed camera sees
    for (int y = 0; y < H; ++y) StoreRow<kBytes, S>(dst + y * dst_step, LoadBytes<kBytes>(src + y * src_step));
    return;
  }
  // First along each row, which then serves two rows of the block. The weights of both steps together sum to 64.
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
}

constexpr auto AvcChromaMc8x8Put_C = &ChromaMc<8, 8, Store::Put>;
constexpr auto AvcChromaMc8x8Avg_C = &ChromaMc<8, 8, Store::Avg>;
constexpr auto AvcChromaMc8x4Put_C = &ChromaMc<8, 4, Store::Put>;
constexpr auto AvcChromaMc8x4Avg_C = &ChromaMc<8, 4, Store::Avg>;
constexpr auto AvcChromaMc4x8Put_C = &ChromaMc<4, 8, Store::Put>;
constexpr auto AvcChromaMc4x8Avg_C = &ChromaMc<4, 8, Store::Avg>;
constexpr auto AvcChromaMc4x4Put_C = &ChromaMc<4, 4, Store::Put>;
constexpr auto AvcChromaMc4x4Avg_C = &ChromaMc<4, 4, Store::Avg>;
constexpr auto AvcChromaMc2x2Put_C = &ChromaMc<2, 2, Store::Put>;
constexpr auto AvcChromaMc2x2Avg_C = &ChromaMc<2, 2, Store::Avg>;

}  // namespace

void AvcInstallChromaMc(AvcDspTable& table) {
  table.AvcChromaMc8x8Put = AvcChromaMc8x8Put_C;
  table.AvcChromaMc8x8Avg = AvcChromaMc8x8Avg_C;
  table.AvcChromaMc8x4Put = AvcChromaMc8x4Put_C;
  table.AvcChromaMc8x4Avg = AvcChromaMc8x4Avg_C;
  table.AvcChromaMc4x8Put = AvcChromaMc4x8Put_C;
  table.AvcChromaMc4x8Avg = AvcChromaMc4x8Avg_C;
  table.AvcChromaMc4x4Put = AvcChromaMc4x4Put_C;
  table.AvcChromaMc4x4Avg = AvcChromaMc4x4Avg_C;
  table.AvcChromaMc2x2Put = AvcChromaMc2x2Put_C;
  table.AvcChromaMc2x2Avg = AvcChromaMc2x2Avg_C;
}

}  // namespace tessel
