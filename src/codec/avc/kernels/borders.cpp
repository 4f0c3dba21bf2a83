// The border around a picture repeats its edge samples, so that interpolation needs no test of coordinates.
#include "codec/common/borders.h"

#include "codec/avc/kernels/avc_kernels.h"

namespace tessel {
namespace {

using namespace lanes;

template <int Unit, int Rows>
void PadSidesOfRows(uint8_t* row, int width, ptrdiff_t step) {
  PadSides<Unit, kAvcBorderBytes>(row, width, step, Rows);
}

// Rows copies of the row that lies Source rows from the first.
template <int Rows, int Source>
void PadRows(uint8_t* row, int width, ptrdiff_t step) {
  for (int y = 0; y < Rows; ++y) std::memcpy(row + y * step, row + Source * step, static_cast<size_t>(width));
}

constexpr auto AvcPadChromaSides_C = &PadSidesOfRows<2, 8>;
constexpr auto AvcPadLumaSides_C = &PadSidesOfRows<1, 16>;
constexpr auto AvcPadChromaBottom_C = &PadRows<kAvcPadChromaRows, -1>;
constexpr auto AvcPadLumaBottom_C = &PadRows<kAvcPadLumaRows, -1>;
constexpr auto AvcPadChromaTop_C = &PadRows<kAvcPadChromaRows, kAvcPadChromaRows>;
constexpr auto AvcPadLumaTop_C = &PadRows<kAvcPadLumaRows, kAvcPadLumaRows>;

}  // namespace

void AvcInstallBorders(AvcPadTable& table) {
  table.AvcPadChromaSides = AvcPadChromaSides_C;
  table.AvcPadLumaSides = AvcPadLumaSides_C;
  table.AvcPadChromaBottom = AvcPadChromaBottom_C;
  table.AvcPadLumaBottom = AvcPadLumaBottom_C;
  table.AvcPadChromaTop = AvcPadChromaTop_C;
  table.AvcPadLumaTop = AvcPadLumaTop_C;
}

}  // namespace tessel
