#include "codec/avc/core/avc_watermark.h"

#include <cstring>

#include "codec/avc/core/avc_scan.h"
#include "codec/common/watermark_block.h"

namespace tessel {
namespace {

// Adds the byte that is encoded in 32 values.
void Add(AvcWatermark::Buffer& buffer, const int16_t* values) {
  if (buffer.size == buffer.room.size()) return;
  buffer.room[buffer.size++] = static_cast<uint8_t>(Syndrome(values) | Syndrome(values + 16) << 4);
}

}  // namespace

void AVCDEC_ExtractWatermarkBits(AvcWatermark& watermark, const int16_t* chroma_coef) {
  for (int i = 0; i < AvcWatermark::kBytesPerMb; ++i) Add(watermark.coefficients, chroma_coef + 32 * i);
}

void AVCDEC_ExtractModeWatermark(AvcWatermark& watermark, const int8_t* modes, int mb_x, int mb_y) {
  if (mb_x == 0 || mb_y == 0) return;
  // Vertical, horizontal, DC and diagonal down-right carry two bits each. The other modes are treated as DC.
  static constexpr int16_t kBits[9][2] = {{1, 0}, {0, 1}, {0, 0}, {0, 0}, {1, 1}};
  int16_t bits[32];
  for (int i = 0; i < 16; ++i) std::memcpy(bits + 2 * i, kBits[modes[kAvcBlockOrder[i]]], sizeof kBits[0]);
  Add(watermark.modes, bits);
}

ByteSpan AvcWatermarkBlock(const AvcWatermark& watermark) {
  const ByteSpan modes = watermark.modes.room.first(watermark.modes.size);
  const ByteSpan bytes =
      BeginsWithWatermark(modes) ? modes : watermark.coefficients.room.first(watermark.coefficients.size);
  return BeginsWithWatermark(bytes) ? FindWatermarkBlock(bytes) : bytes;
}

}  // namespace tessel
