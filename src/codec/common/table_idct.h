// The table-driven 8x8 inverse DCT that the vector kernels of MPEG-2, MPEG-4 and JPEG use. It transforms the rows with
// multiply-adds in 32 bits, and then all columns at once in 16 bits with saturation. Its rounding must not change,
// because decoded pictures depend on it.
#pragma once

#include <utility>

#include "codec/common/lanes.h"

namespace tessel::lanes {
namespace {

// The rounding terms that are added to the rows before they are shifted. The first one includes the rounding for the
// shift of the columns.
struct IdctRowRounder {
  int32_t by_row[8];
};
inline constexpr IdctRowRounder kMpegRowRounder = {{65536, 3597, 2260, 1203, 0, 120, 512, 512}};
inline constexpr IdctRowRounder kJpegRowRounder = {{65536, 3597, 2260, 0, 1203, 120, 512, 512}};

using IdctRows = std::array<I16x8, 8>;

namespace table_idct {

// c[k] is 16384 sqrt(2) cos(k pi / 16), multiplied by the scale of the row. Row 4 has the same scale as row 0, and rows
// 5 to 7 have those of rows 3 to 1.
inline constexpr int16_t IdctRowTable[4][8] = {{0, 22725, 21407, 19266, 16384, 12873, 8867, 4520},
                                               {0, 31521, 29692, 26722, 22725, 17855, 12299, 6270},
                                               {0, 29692, 27969, 25172, 21407, 16819, 11585, 5906},
                                               {0, 26722, 25172, 22654, 19266, 15137, 10426, 5315}};

template <int Row>
LANES_INLINE I16x8 TransformRow(I16x8 x, int32_t rounder) {
  constexpr auto& c = IdctRowTable[(Row < 4 ? Row : 8 - Row) % 4];
  constexpr I16x8 k02 = {c[4], c[2], c[4], c[6], c[4], -c[6], c[4], -c[2]};
  constexpr I16x8 k46 = {c[4], c[6], -c[4], -c[2], -c[4], c[2], c[4], -c[6]};
  constexpr I16x8 k13 = {c[1], c[3], c[3], -c[7], c[5], -c[1], c[7], -c[5]};
  constexpr I16x8 k57 = {c[5], c[7], -c[1], -c[5], c[7], c[3], c[3], -c[1]};
  const I32x4 pairs = (I32x4)__builtin_shufflevector(x, x, 0, 2, 1, 3, 4, 6, 5, 7);
  const auto times = [&](int pair, I16x8 factors) { return MultiplyAdd((I16x8)(I32x4{} + pairs[pair]), factors); };
  const I32x4 even = Add(Add(times(0, k02), times(2, k46)), I32x4{} + rounder), odd = Add(times(1, k13), times(3, k57));
  const I32x4 right = Sub(even, odd) >> 11;
  return PackSigned(Add(even, odd) >> 11, __builtin_shufflevector(right, right, 3, 2, 1, 0));
}

LANES_INLINE IdctRows TransformColumns(const IdctRows& x) {
  constexpr auto add = AddSaturated, sub = SubtractSaturated;
  // tan(k pi / 16) is scaled by 2^16 and cos(pi / 4) by 2^15. To fit in 16 bits, tan3 is reduced by 2^16.
  const I16x8 tan1 = Splat(13036), tan2 = Splat(27146), tan3 = Splat(-21746), cos4 = Splat(23170);
  const I16x8 y17 = add(MultiplyHigh(x[7], tan1), x[1]), z17 = sub(MultiplyHigh(x[1], tan1), x[7]);
  const I16x8 y35 = add(add(MultiplyHigh(x[5], tan3), x[5]), x[3]),
              z35 = sub(add(MultiplyHigh(x[3], tan3), x[3]), x[5]);
  const I16x8 p = sub(y17, y35), q = add(z17, z35);
  const I16x8 half1 = MultiplyHigh(add(p, q), cos4), half2 = MultiplyHigh(sub(p, q), cos4);
  const I16x8 odd[4] = {add(y17, y35), add(half1, half1), add(half2, half2), sub(z17, z35)};

  const I16x8 y26 = add(MultiplyHigh(x[6], tan2), x[2]), z26 = sub(MultiplyHigh(x[2], tan2), x[6]);
  const I16x8 sum = add(x[0], x[4]), difference = sub(x[0], x[4]);
  const I16x8 even[4] = {add(sum, y26), add(difference, z26), sub(difference, z26), sub(sum, y26)};

  IdctRows out;
  for (int k = 0; k < 4; ++k) {
    out[k] = add(even[k], odd[k]) >> 6;
    out[7 - k] = sub(even[k], odd[k]) >> 6;
  }
  return out;
}

}  // namespace table_idct

// Transforms 64 coefficients that are stored row by row, and zeroes them. The results are in the range -512..511.
template <IdctRowRounder Rounder, int Lanes = kWholeRegister>
LANES_INLINE IdctRows TableIdct(int16_t* block) {
  using namespace table_idct;
  IdctRows x;
  for (int row = 0; row < 8; ++row) {
    x[row] = LoadAs<I16x8>(block + 8 * row);
    StoreBytes(block + 8 * row, U8x16{});
  }
  const auto transform = [&]<int... Row>(std::integer_sequence<int, Row...>) __attribute__((always_inline)) {
    ((x[Row] = TransformRow<Row>(x[Row], Rounder.by_row[Row])), ...);
  };
  transform(std::integer_sequence<int, 0, 1, 2, 3>{});
  if (Any(x[4] | x[5] | x[6] | x[7])) transform(std::integer_sequence<int, 4, 5, 6, 7>{});  // otherwise they stay zero
  if constexpr (Lanes == kWholeRegister) return TransformColumns(x);

  IdctRows right;
  for (int row = 0; row < 8; ++row) right[row] = ZipHigh<8>(x[row], I16x8{});
  x = TransformColumns(x);
  right = TransformColumns(right);
  for (int row = 0; row < 8; ++row) x[row] = ZipLow<8>(x[row], right[row]);
  return x;
}

// Writes the rows to the picture with `Bias` added, clipped to 0..255.
template <int Bias = 0>
LANES_INLINE void PutRows(const IdctRows& rows, uint8_t* dst, ptrdiff_t step) {
  for (int y = 0; y < 8; ++y) StoreBytes<8>(dst + y * step, Pack(rows[y] + Splat(Bias)));
}
// Adds the rows to the picture, clipped to 0..255.
LANES_INLINE void AddRows(const IdctRows& rows, uint8_t* dst, ptrdiff_t step) {
  for (int y = 0; y < 8; ++y) StoreBytes<8>(dst + y * step, Pack(rows[y] + LoadSamples<8>(dst + y * step)));
}

}  // namespace
}  // namespace tessel::lanes
