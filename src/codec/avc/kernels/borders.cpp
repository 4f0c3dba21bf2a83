// The border around a picture repeats its edge samples, so that interpolation needs no test of coordinates.
#include "codec/avc/kernels/avc_kernels.h"
#include "codec/avc/kernels/lanes.h"

namespace tessel {
namespace {

using namespace lanes;

// Unit bytes repeat: one luma sample or one Cb, Cr pair.
template <int Unit, int Rows>
void PadSides(uint8_t* row, int width, ptrdiff_t step) {
  const auto fill = [](uint8_t* border, const uint8_t* edge) {
    const U8x16 repeated = Repeated<Unit>(edge);
    for (int x = 0; x < kAvcBorderBytes; x += sizeof repeated) StoreBytes(border + x, repeated);
  };
  for (int y = 0; y < Rows; ++y, row += step) {
    uint8_t* const right = row + width - kAvcBorderBytes;
    fill(row, row + kAvcBorderBytes);
    fill(right, right - Unit);
  }
}

// Rows copies of the row that lies Source rows from the first.
template <int Rows, int Source>
void PadRows(uint8_t* row, int width, ptrdiff_t step) {
  for (int y = 0; y < Rows; ++y) std::memcpy(row + y * step, row + Source * step, static_cast<size_t>(width));
}

constexpr auto AvcPadChromaSides_C = &PadSides<2, 8>;
constexpr auto AvcPadLumaSides_C = &PadSides<1, 16>;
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
