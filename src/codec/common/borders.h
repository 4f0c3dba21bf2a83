// Fills the borders to the left and right of a picture. They repeat its edge samples, so that interpolation doesn't
// have to check coordinates.
#pragma once

#include "codec/common/lanes.h"

namespace tessel::lanes {
namespace {

// Fills the first and the last `Border` bytes of each row with copies of the sample next to them, or of the pair of Cb
// and Cr samples if `Unit` is 2. `width` is the length of a row in bytes, with its borders.
template <int Unit, int Border>
LANES_INLINE void PadSides(uint8_t* row, int width, ptrdiff_t step, int rows) {
  constexpr int kStore = Border % 16 == 0 ? 16 : Border % 8 == 0 ? 8 : 4;
  const auto fill = [](uint8_t* border, const uint8_t* edge) {
    const U8x16 repeated = Repeated<Unit>(edge);
    if constexpr (Border == sizeof(WidestBytes)) {
      const auto whole = InEachHalf<WidestBytes>(repeated);
      std::memcpy(border, &whole, Border);
      return;
    }
    for (int x = 0; x < Border; x += kStore) StoreBytes<kStore>(border + x, repeated);
  };
  for (int y = 0; y < rows; ++y, row += step) {
    uint8_t* const right = row + width - Border;
    fill(row, row + Border);
    fill(right, right - Unit);
  }
}

}  // namespace
}  // namespace tessel::lanes
