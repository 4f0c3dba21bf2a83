// Pictures leave the decoder with a plane for each chroma component.
#include "codec/avc/kernels/avc_kernels.h"
#include "codec/avc/kernels/lanes.h"

namespace tessel {
namespace {

using namespace lanes;

void AvcSplitChromaPlanes_C(const uint8_t* src, ptrdiff_t src_step, uint8_t* cb, uint8_t* cr, int pairs, int rows) {
  for (int y = 0; y < rows; ++y, src += src_step, cb += pairs, cr += pairs) {
    int x = 0;
    for (; x + 16 <= pairs; x += 16) {
      const auto first = LoadAs<U16x8>(src + 2 * x), second = LoadAs<U16x8>(src + 2 * x + 16);
      StoreBytes(cb + x, Pack((I16x8)(first & 0xFF), (I16x8)(second & 0xFF)));
      StoreBytes(cr + x, Pack((I16x8)(first >> 8), (I16x8)(second >> 8)));
    }
    for (; x < pairs; ++x) cb[x] = src[2 * x], cr[x] = src[2 * x + 1];
  }
}

}  // namespace

void AvcInstallSplitChroma(AvcDspTable& table) { table.AvcSplitChromaPlanes = AvcSplitChromaPlanes_C; }

}  // namespace tessel
