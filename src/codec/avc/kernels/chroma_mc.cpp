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
  const auto write = [&](int y, U8x16 samples) {
    uint8_t* const at = dst + y * dst_step;
    if constexpr (S == Store::Avg) samples = Average(samples, LoadBytes<Bytes>(at));
    std::memcpy(at, &samples, Bytes);
  };
  if (((mv.x | mv.y) & 7) == 0) {
    for (int y = 0; y < H; ++y) write(y, LoadBytes<Bytes>(src + y * src_step));
    return;
  }
  // 8 times a row, moved by dx; the weights of both steps sum to 64. The second half is only there in 16 bytes.
  const I16x8 dx = Splat(mv.x & 7), dy = Splat(mv.y & 7);
  const auto moved = [dx](const uint8_t* p) {
    const I16x8 a = LoadSamples<N>(p);
    return (a << 3) + dx * (LoadSamples<N>(p + 2) - a);
  };
  const auto between = [dy](I16x8 above, I16x8 below) { return ((above << 3) + dy * (below - above) + 32) >> 6; };
  I16x8 above = moved(src), above2 = moved(src + Bytes - N);
  for (int y = 0; y < H; ++y) {
    src += src_step;
    const I16x8 below = moved(src), below2 = moved(src + Bytes - N);
    write(y, Pack(between(above, below), between(above2, below2)));
    above = below, above2 = below2;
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
