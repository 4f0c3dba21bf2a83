// Copies around the picture: borders, saved edges, separate chroma planes.
#include "codec/avc/kernels/avc_kernels.h"
#include "codec/avc/kernels/lanes.h"

namespace tessel {
namespace {

constexpr int kBorder = 32;  // bytes at each side

// Unit is what repeats: one luma sample or one Cb, Cr pair.
template <typename Unit, int Rows>
void PadSides(uint8_t* row, int width, ptrdiff_t step) {
  const auto fill = [](uint8_t* at, Unit value) {
    Unit border[kBorder / sizeof(Unit)];
    for (Unit& unit : border) unit = value;
    std::memcpy(at, border, kBorder);
  };
  for (int y = 0; y < Rows; ++y, row += step) {
    uint8_t* end = row + width - kBorder;
    fill(row, lanes::LoadAs<Unit>(row + kBorder));
    fill(end, lanes::LoadAs<Unit>(end - sizeof(Unit)));
  }
}

template <int Rows>
void PadBottom(uint8_t* row, int width, ptrdiff_t step) {
  for (int y = 0; y < Rows; ++y) std::memcpy(row + y * step, row - step, static_cast<size_t>(width));
}

template <int Rows>
void PadTop(uint8_t* row, int width, ptrdiff_t step) {
  for (int y = 0; y < Rows; ++y) std::memcpy(row + y * step, row + Rows * step, static_cast<size_t>(width));
}

void SaveIntraEdges(const uint8_t* luma, const uint8_t* chroma, ptrdiff_t step, uint8_t* luma_row, uint8_t* chroma_row,
                    uint8_t* left_edge) {
  std::memcpy(luma_row, luma + 15 * step, 16);
  std::memcpy(chroma_row, chroma + 7 * step, 16);
  for (int y = 0; y < 16; ++y) left_edge[y] = luma[y * step + 15];
  for (int y = 0; y < 8; ++y) std::memcpy(left_edge + 16 + 2 * y, chroma + y * step + 14, 2);
}

void SplitChromaPlanes(const uint8_t* src, ptrdiff_t src_step, uint8_t* cb, uint8_t* cr, int pairs, int rows) {
  for (int y = 0; y < rows; ++y, src += src_step, cb += pairs, cr += pairs) {
    for (int x = 0; x < pairs; ++x) {
      cb[x] = src[2 * x];
      cr[x] = src[2 * x + 1];
    }
  }
}

}  // namespace

void AvcInstallPlanes(AvcKernels& kernels) {
  kernels.dsp.AvcSaveIntraEdges = SaveIntraEdges;
  kernels.dsp.AvcSplitChromaPlanes = SplitChromaPlanes;
  kernels.pad = {PadSides<uint16_t, 8>, PadSides<uint8_t, 16>, PadBottom<10>, PadBottom<20>, PadTop<10>, PadTop<20>};
}

}  // namespace tessel
