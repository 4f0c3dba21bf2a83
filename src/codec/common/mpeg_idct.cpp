#include "codec/common/mpeg_idct.h"

#include <algorithm>
#include <utility>

namespace tessel {
namespace {

// kWk is 2048 sqrt(2) cos(k pi / 16). All sums are unsigned, because they can overflow if the stream is damaged.
constexpr uint32_t kW1 = 2841, kW2 = 2676, kW3 = 2408, kW5 = 1609, kW6 = 1108, kW7 = 565;
constexpr uint32_t kRoot2 = 181;  // sqrt(2) times 128

uint32_t ShiftDown(uint32_t value, int bits) { return static_cast<uint32_t>(static_cast<int32_t>(value) >> bits); }

// Transforms one row or column. The input of columns has 3 more bits of precision, which are dropped right after the
// multiplications.
template <bool kColumn>
void Transform(int16_t* line) {
  constexpr int kStep = kColumn ? 8 : 1, kEarlyShift = kColumn ? 3 : 0, kLastShift = kColumn ? 14 : 8;
  constexpr uint32_t kEarlyHalf = kColumn ? 4 : 0;
  const auto store = [&](int k, int32_t value) {
    line[k * kStep] = static_cast<int16_t>(kColumn ? std::clamp(value, -256, 255) : value);
  };
  uint32_t u[8];
  for (int k = 0; k < 8; ++k) u[k] = static_cast<uint32_t>(line[k * kStep]);
  if ((u[1] | u[2] | u[3] | u[4] | u[5] | u[6] | u[7]) == 0) {
    const int32_t flat = kColumn ? (line[0] + 32) >> 6 : line[0] * 8;
    for (int k = 0; k < 8; ++k) store(k, flat);
    return;
  }
  const uint32_t a = kW7 * (u[1] + u[7]) + kEarlyHalf, c = kW3 * (u[5] + u[3]) + kEarlyHalf;
  const uint32_t b1 = ShiftDown(a + (kW1 - kW7) * u[1], kEarlyShift),
                 b7 = ShiftDown(a - (kW1 + kW7) * u[7], kEarlyShift);
  const uint32_t b5 = ShiftDown(c - (kW3 - kW5) * u[5], kEarlyShift),
                 b3 = ShiftDown(c - (kW3 + kW5) * u[3], kEarlyShift);
  const uint32_t d15 = b1 - b5, d73 = b7 - b3;
  const uint32_t odd[4] = {b1 + b5, ShiftDown(kRoot2 * (d15 + d73) + 128, 8), ShiftDown(kRoot2 * (d15 - d73) + 128, 8),
                           b7 + b3};

  const uint32_t e = (u[0] << (11 - kEarlyShift)) + (1 << (kLastShift - 1)), f = u[4] << (11 - kEarlyShift);
  const uint32_t g = kW6 * (u[2] + u[6]) + kEarlyHalf;
  const uint32_t h2 = ShiftDown(g + (kW2 - kW6) * u[2], kEarlyShift),
                 h6 = ShiftDown(g - (kW2 + kW6) * u[6], kEarlyShift);
  const uint32_t even[4] = {e + f + h2, e - f + h6, e - f - h6, e + f - h2};

  for (int k = 0; k < 4; ++k) {
    store(k, static_cast<int32_t>(even[k] + odd[k]) >> kLastShift);
    store(7 - k, static_cast<int32_t>(even[k] - odd[k]) >> kLastShift);
  }
}

// Transforms a block into dst and zeroes its coefficients. Each result is added to base(sample), where `sample` is the
// old value in dst.
template <typename Base>
void Reconstruct(int16_t* block, uint8_t* dst, ptrdiff_t step, Base base) {
  Idct8x8InPlace(block);
  for (int y = 0; y < 8; ++y, dst += step) {
    for (int x = 0; x < 8; ++x) {
      dst[x] = static_cast<uint8_t>(std::clamp(std::exchange(block[8 * y + x], 0) + base(dst[x]), 0, 255));
    }
  }
}

}  // namespace

void Idct8x8InPlace(int16_t* block) {
  for (int row = 0; row < 8; ++row) Transform<false>(block + 8 * row);
  for (int column = 0; column < 8; ++column) Transform<true>(block + column);
}

void PlainIdctPut(int16_t* block, uint8_t* dst, ptrdiff_t step, int bias) {
  Reconstruct(block, dst, step, [bias](const uint8_t&) { return bias; });
}

void PlainIdctAdd(int16_t* block, uint8_t* dst, ptrdiff_t step) {
  Reconstruct(block, dst, step, [](int predicted) { return predicted; });
}

}  // namespace tessel
