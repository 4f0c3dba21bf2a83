// The scaling factors of streams without scaling matrices (H.264 8.5.9).
#include "codec/avc/kernels/avc_dsp.h"

namespace tessel {
namespace {

// normAdjust of clause 8.5.9, by QP % 6.
constexpr int kNorm4x4[6][3] = {{10, 16, 13}, {11, 18, 14}, {13, 20, 16}, {14, 23, 18}, {16, 25, 20}, {18, 29, 23}};
constexpr int kNorm8x8[6][6] = {{20, 18, 32, 19, 25, 24}, {22, 19, 35, 21, 28, 26}, {26, 23, 42, 24, 33, 31},
                                {28, 25, 45, 26, 35, 33}, {32, 28, 51, 30, 40, 38}, {36, 32, 58, 34, 46, 43}};

// The position classes of a row and column: both even, both odd, mixed; of 8x8 blocks by (row % 4, column % 4).
constexpr int kClass4x4[2][2] = {{0, 2}, {2, 1}};
constexpr int kClass8x8[4][4] = {{0, 3, 4, 3}, {3, 1, 5, 1}, {4, 5, 2, 5}, {3, 1, 5, 1}};

constexpr AvcFlatDequantTables MakeFlatDequant() {
  AvcFlatDequantTables t{};
  for (int qp = 0; qp < kAvcQpCount; ++qp) {
    for (int k = 0; k < 8; ++k) {
      t.for4x4[qp][k] = static_cast<int16_t>(kNorm4x4[qp % 6][kClass4x4[k / 4][k % 2]] << (qp / 6));
    }
    for (int k = 0; k < 32; ++k) {
      t.for8x8[qp][k] = static_cast<int16_t>(kNorm8x8[qp % 6][kClass8x8[k / 8][k % 4]] << (qp / 6));
    }
  }
  return t;
}

}  // namespace

constexpr AvcFlatDequantTables kAvcFlatDequant = MakeFlatDequant();

}  // namespace tessel
