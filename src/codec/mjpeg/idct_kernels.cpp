#include "codec/mjpeg/idct_kernels.h"

#include <algorithm>

#include "codec/common/cpu_features.h"
#include "codec/common/table_idct.h"

namespace tessel {
namespace {

using namespace lanes;

// --- The portable set ---

// Transforms one row or column, except for the final shift. `dc` is the first value, weighted and with the rounding
// added. In damaged pictures, the sums may wrap around.
std::array<int32_t, 8> Butterflies(uint32_t dc, const int16_t* values, int step) {
  // The weight wk is 2^14 sqrt(2) cos(k pi / 16), except that w4 is lower by 1.
  constexpr uint32_t w1 = 22725, w2 = 21407, w3 = 19266, w4 = 16383, w5 = 12873, w6 = 8867, w7 = 4520;
  const auto x = [&](int i) { return static_cast<uint32_t>(values[i * step]); };
  const uint32_t sum = dc + w4 * x(4), difference = dc - w4 * x(4);
  const uint32_t outer = w2 * x(2) + w6 * x(6), inner = w6 * x(2) - w2 * x(6);
  const uint32_t even[4] = {sum + outer, difference + inner, difference - inner, sum - outer};
  const uint32_t odd[4] = {w1 * x(1) + w3 * x(3) + w5 * x(5) + w7 * x(7), w3 * x(1) - w7 * x(3) - w1 * x(5) - w5 * x(7),
                           w5 * x(1) - w1 * x(3) + w7 * x(5) + w3 * x(7),
                           w7 * x(1) - w5 * x(3) + w3 * x(5) - w1 * x(7)};
  std::array<int32_t, 8> out;
  for (int k = 0; k < 4; ++k) {
    out[k] = static_cast<int32_t>(even[k] + odd[k]);
    out[7 - k] = static_cast<int32_t>(even[k] - odd[k]);
  }
  return out;
}

constexpr int kDcWeight = 16383;

void MjpegIdctRow_C(int16_t* row) {
  // This is not just a shortcut, because it rounds differently if row[0] is above 1024 or below -1023.
  if (std::all_of(row + 1, row + 8, [](int16_t value) { return value == 0; })) {
    std::fill_n(row, 8, static_cast<int16_t>(8 * row[0]));
    return;
  }
  const std::array<int32_t, 8> sums = Butterflies(kDcWeight * row[0] + 1024, row, 1);
  for (int x = 0; x < 8; ++x) row[x] = static_cast<int16_t>(sums[x] >> 11);
}

void MjpegIdctColumnPut_C(uint8_t* dst, ptrdiff_t stride, const int16_t* column) {
  const std::array<int32_t, 8> sums = Butterflies(kDcWeight * (column[0] + 32), column, 8);
  for (int y = 0; y < 8; ++y) dst[y * stride] = static_cast<uint8_t>(std::clamp(sums[y] >> 20, 0, 255));
}

// Transforms a block and writes its samples. Each of them is the mean of Wide x High samples that were clipped first.
template <int Wide, int High>
void PutPlain(uint8_t* dst, ptrdiff_t stride, int16_t* block) {
  uint8_t samples[8][8];
  for (int y = 0; y < 8; ++y) MjpegIdctRow_C(block + 8 * y);
  for (int x = 0; x < 8; ++x) MjpegIdctColumnPut_C(reinterpret_cast<uint8_t*>(samples) + x, 8, block + x);
  std::fill_n(block, 64, 0);
  for (int y = 0; y < 8 / High; ++y) {
    for (int x = 0; x < 8 / Wide; ++x) {
      int sum = Wide * High / 2;
      for (int i = 0; i < Wide * High; ++i) sum += samples[y * High + i / Wide][x * Wide + i % Wide];
      dst[y * stride + x] = static_cast<uint8_t>(sum / (Wide * High));
    }
  }
}

// --- The SSE2 set ---

// Transforms a block and writes its samples. If the height is halved, the means are taken before the samples are
// clipped.
template <int Wide, int High>
LANES_INLINE void PutLanes(uint8_t* dst, ptrdiff_t stride, int16_t* block) {
  const IdctRows rows = TableIdct<kJpegRowRounder>(block);
  for (int y = 0; y < 8 / High; ++y) {
    I16x8 sums = High == 2 ? rows[2 * y] + rows[2 * y + 1] : rows[y];
    if constexpr (Wide == 2) {
      const I32x4 pairs = MultiplyAdd(High == 2 ? sums : WidenLow(Pack(sums)), Splat(1));
      sums = PackSigned(pairs, pairs);
    }
    constexpr int kShift = Wide / 2 + High / 2;
    StoreBytes<8 / Wide>(dst + y * stride, Pack((sums + Splat(Wide * High / 2)) >> kShift));
  }
}

// --- The tables ---

template <int Lanes, int Wide, int High>
void IdctPut(uint8_t* dst, ptrdiff_t stride, int16_t* block, int x_parity, int y_parity) {
  if constexpr (Wide == 2) dst += 4 * x_parity;
  if constexpr (High == 2) dst += 4 * y_parity * stride;
  if constexpr (Lanes == kPlainLoops) {
    PutPlain<Wide, High>(dst, stride, block);
  } else {
    PutLanes<Wide, High>(dst, stride, block);
  }
}

constexpr auto MjpegIdctPut_C = &IdctPut<kPlainLoops, 1, 1>;
constexpr auto MjpegIdctPut420_C = MjpegIdctPut_C;
constexpr auto MjpegIdctPutHalfWidth_C = &IdctPut<kPlainLoops, 2, 1>;
constexpr auto MjpegIdctPutHalfHeight_C = &IdctPut<kPlainLoops, 1, 2>;
constexpr auto MjpegIdctPutHalfBoth_C = &IdctPut<kPlainLoops, 2, 2>;

constexpr auto MjpegIdctPut_SSE2 = &IdctPut<kWholeRegister, 1, 1>;
constexpr auto MjpegIdctPut420_SSE2 = MjpegIdctPut_SSE2;
constexpr auto MjpegIdctPutHalfWidth_SSE2 = &IdctPut<kWholeRegister, 2, 1>;
constexpr auto MjpegIdctPutHalfHeight_SSE2 = &IdctPut<kWholeRegister, 1, 2>;
constexpr auto MjpegIdctPutHalfBoth_SSE2 = &IdctPut<kWholeRegister, 2, 2>;

constexpr MjpegIdctSlots kPortableSet = {MjpegIdctPut420_C, MjpegIdctPut_C, MjpegIdctPutHalfWidth_C,
                                         MjpegIdctPutHalfHeight_C, MjpegIdctPutHalfBoth_C};
constexpr MjpegIdctSlots kSse2Set = {MjpegIdctPut420_SSE2, MjpegIdctPut_SSE2, MjpegIdctPutHalfWidth_SSE2,
                                     MjpegIdctPutHalfHeight_SSE2, MjpegIdctPutHalfBoth_SSE2};

}  // namespace

const MjpegIdctSlots& MjpegIdctSlotsFor(uint32_t cpu_features) {
  return cpu_features & kCpuSse2 ? kSse2Set : kPortableSet;
}

}  // namespace tessel
