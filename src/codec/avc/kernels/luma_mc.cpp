// The luma interpolation kernels, one for each size of partition.
#include "codec/avc/kernels/avc_kernels.h"
#include "codec/common/quarter_sample.h"

namespace tessel {
namespace {

using namespace lanes;

template <int W, int H, Store S>
void LumaMc(const uint8_t* src, uint8_t* dst, ptrdiff_t src_step, ptrdiff_t dst_step, AvcMv mv) {
  src += (mv.y >> 2) * src_step + (mv.x >> 2);
  quarter_sample::kPositions<W, S>[mv.y & 3][mv.x & 3](src, dst, src_step, dst_step, H);
}

constexpr auto AvcLumaMc16x16Put_C = &LumaMc<16, 16, Store::Put>;
constexpr auto AvcLumaMc16x16Avg_C = &LumaMc<16, 16, Store::Avg>;
constexpr auto AvcLumaMc16x8Put_C = &LumaMc<16, 8, Store::Put>;
constexpr auto AvcLumaMc16x8Avg_C = &LumaMc<16, 8, Store::Avg>;
constexpr auto AvcLumaMc8x16Put_C = &LumaMc<8, 16, Store::Put>;
constexpr auto AvcLumaMc8x16Avg_C = &LumaMc<8, 16, Store::Avg>;
constexpr auto AvcLumaMc8x8Put_C = &LumaMc<8, 8, Store::Put>;
constexpr auto AvcLumaMc8x8Avg_C = &LumaMc<8, 8, Store::Avg>;
constexpr auto AvcLumaMc4x4Put_C = &LumaMc<4, 4, Store::Put>;
constexpr auto AvcLumaMc4x4Avg_C = &LumaMc<4, 4, Store::Avg>;

}  // namespace

void AvcInstallLumaMc(AvcDspTable& table) {
  table.AvcLumaMc16x16Put = AvcLumaMc16x16Put_C;
  table.AvcLumaMc16x16Avg = AvcLumaMc16x16Avg_C;
  table.AvcLumaMc16x8Put = AvcLumaMc16x8Put_C;
  table.AvcLumaMc16x8Avg = AvcLumaMc16x8Avg_C;
  table.AvcLumaMc8x16Put = AvcLumaMc8x16Put_C;
  table.AvcLumaMc8x16Avg = AvcLumaMc8x16Avg_C;
  table.AvcLumaMc8x8Put = AvcLumaMc8x8Put_C;
  table.AvcLumaMc8x8Avg = AvcLumaMc8x8Avg_C;
  table.AvcLumaMc4x4Put = AvcLumaMc4x4Put_C;
  table.AvcLumaMc4x4Avg = AvcLumaMc4x4Avg_C;
}

}  // namespace tessel
