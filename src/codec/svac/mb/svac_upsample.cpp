#include "codec/common/lanes.h"
#include "codec/svac/svac_steps.h"

namespace tessel {
namespace {

using namespace lanes;

// Interpolates the sample halfway between `a` and `b`.
I16x8 Between(I16x8 before, I16x8 a, I16x8 b, I16x8 after) { return (9 * (a + b) - before - after + 8) >> 4; }

// Doubles the width of a row, from eight bytes to sixteen. Unit is 1 for luma samples and 2 for Cb, Cr pairs. `row`
// begins one sample or pair before the eight bytes.
template <int Unit>
U8x16 EnlargeRow(U8x16 row) {
  const U8x16 own = ShiftDown<Unit>(row);
  const I16x8 between =
      Between(WidenLow(row), WidenLow(own), WidenLow(ShiftDown<2 * Unit>(row)), WidenLow(ShiftDown<3 * Unit>(row)));
  return ZipLow<Unit>(own, Pack(between));
}

// Doubles the size of a block. The rows between those of the base layer are interpolated and clipped first, then
// widened like the others.
template <int Unit>
void Enlarge(const uint8_t* src, ptrdiff_t src_stride, uint8_t* dst, ptrdiff_t stride) {
  const auto row = [&](int y) { return LoadBytes(src + y * src_stride - Unit); };
  for (int y = 0; y < 8 / Unit; ++y, dst += 2 * stride) {
    const auto between = [&](auto widen) {
      return Between(widen(row(y - 1)), widen(row(y)), widen(row(y + 1)), widen(row(y + 2)));
    };
    StoreBytes(dst, EnlargeRow<Unit>(row(y)));
    StoreBytes(dst + stride, EnlargeRow<Unit>(Pack(between(WidenLow), between(WidenHigh))));
  }
}

SvacSamples BaseOrigin(const SvacDecoder& d) {
  return d.Layout(kSvacBaseLayer).Origin(d.pictures[kSvacCurrent].layers[kSvacBaseLayer]);
}

}  // namespace

void SVACDEC_UpsampleBaseLuma(SvacDecoder& d) {
  const ptrdiff_t stride = d.Layout(kSvacBaseLayer).picStride();
  Enlarge<1>(BaseOrigin(d).luma + 8 * d.mbY * stride + 8 * d.mbX, stride, d.mbLumaDst, d.slice.picStride());
}

void SVACDEC_UpsampleBaseChroma(SvacDecoder& d) {
  const ptrdiff_t stride = d.Layout(kSvacBaseLayer).picStride();
  Enlarge<2>(BaseOrigin(d).chroma + 4 * d.mbY * stride + 8 * d.mbX, stride, d.mbChromaDst, d.slice.picStride());
}

}  // namespace tessel
