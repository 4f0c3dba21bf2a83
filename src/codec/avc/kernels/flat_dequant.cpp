// The scaling factors of streams without scaling matrices (H.264 8.5.9).
#include "codec/avc/kernels/avc_dsp.h"

namespace tessel {
namespace {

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
