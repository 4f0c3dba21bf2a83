// Chroma interpolation at eighth-sample positions (H.264 8.4.2.2.2), both components of the interleaved plane at once.
#include "codec/avc/kernels/avc_kernels.h"
#include "codec/common/paired_chroma.h"

namespace tessel {
namespace {

using namespace lanes;

constexpr auto AvcChromaMc8x8Put_C = &ChromaMc<8, 8, Store::Put, AvcMv>;
constexpr auto AvcChromaMc8x8Avg_C = &ChromaMc<8, 8, Store::Avg, AvcMv>;
constexpr auto AvcChromaMc8x4Put_C = &ChromaMc<8, 4, Store::Put, AvcMv>;
constexpr auto AvcChromaMc8x4Avg_C = &ChromaMc<8, 4, Store::Avg, AvcMv>;
constexpr auto AvcChromaMc4x8Put_C = &ChromaMc<4, 8, Store::Put, AvcMv>;
constexpr auto AvcChromaMc4x8Avg_C = &ChromaMc<4, 8, Store::Avg, AvcMv>;
constexpr auto AvcChromaMc4x4Put_C = &ChromaMc<4, 4, Store::Put, AvcMv>;
constexpr auto AvcChromaMc4x4Avg_C = &ChromaMc<4, 4, Store::Avg, AvcMv>;
constexpr auto AvcChromaMc2x2Put_C = &ChromaMc<2, 2, Store::Put, AvcMv>;
constexpr auto AvcChromaMc2x2Avg_C = &ChromaMc<2, 2, Store::Avg, AvcMv>;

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
