// Chroma interpolation at eighth-sample positions (H.264 8.4.2.2.2), both components of the interleaved plane at once.
#include "codec/avc/kernels/avc_kernels.h"
#include "codec/avc/kernels/lanes.h"

namespace tessel {
namespace {

using namespace lanes;

enum class Store { Put, Avg };

// Bytes is the block's width in the plane: two for each pair.
template <int Bytes, int H, Store S>
void ChromaMc(const uint8_t* src, uint8_t* dst, ptrdiff_t src_step, ptrdiff_t dst_step, AvcMv mv) {
  constexpr int N = Bytes < 8 ? Bytes : 8;
  src += (mv.y >> 3) * src_step + 2 * (mv.x >> 3);
  if constexpr (Bytes == 16) {
    const ptrdiff_t first = (reinterpret_cast<uintptr_t>(dst) >> 4 & 3) * 2;
    for (int i = 0; i < 2; ++i) {
      __builtin_prefetch(src + (first + i) * src_step + 64);
      __builtin_prefetch(dst + (first + i) * dst_step + 64, 1);
    }
  }
  const I16x8 dx = Splat(mv.x & 7), dy = Splat(mv.y & 7);
  const auto store = [](uint8_t* at, I16x8 v) {
    if constexpr (S == Store::Avg) v = (v + LoadSamples<N>(at) + 1) >> 1;
    StoreSamples<N>(at, v);
  };
  if (((mv.x | mv.y) & 7) == 0) {
    for (int y = 0; y < H; ++y) {
      for (int x = 0; x < Bytes; x += N) store(dst + y * dst_step + x, LoadSamples<N>(src + y * src_step + x));
    }
    return;
  }
  for (int x = 0; x < Bytes; x += N) {
    // 8 times the row, moved by dx. The weights of both steps sum to 64.
    const auto row = [dx](const uint8_t* p) {
      const I16x8 a = LoadSamples<N>(p);
      return (a << 3) + dx * (LoadSamples<N>(p + 2) - a);
    };
    const uint8_t* from = src + x;
    I16x8 above = row(from);
    for (int y = 0; y < H; ++y) {
      from += src_step;
      const I16x8 below = row(from);
      store(dst + y * dst_step + x, ((above << 3) + dy * (below - above) + 32) >> 6);
      above = below;
    }
  }
}

}  // namespace

void AvcInstallChromaMc(AvcDspTable& t) {
  t.AvcChromaMc8x8Put = ChromaMc<16, 8, Store::Put>, t.AvcChromaMc8x8Avg = ChromaMc<16, 8, Store::Avg>;
  t.AvcChromaMc8x4Put = ChromaMc<16, 4, Store::Put>, t.AvcChromaMc8x4Avg = ChromaMc<16, 4, Store::Avg>;
  t.AvcChromaMc4x8Put = ChromaMc<8, 8, Store::Put>, t.AvcChromaMc4x8Avg = ChromaMc<8, 8, Store::Avg>;
  t.AvcChromaMc4x4Put = ChromaMc<8, 4, Store::Put>, t.AvcChromaMc4x4Avg = ChromaMc<8, 4, Store::Avg>;
  t.AvcChromaMc2x2Put = ChromaMc<4, 2, Store::Put>, t.AvcChromaMc2x2Avg = ChromaMc<4, 2, Store::Avg>;
}

}  // namespace tessel
