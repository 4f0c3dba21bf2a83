#include "splitter/watermark.h"

#include <algorithm>

#include "base/bytes/annex_b.h"
#include "base/media/private_keys.h"
#include "codec/common/watermark_block.h"
#include "splitter/aes.h"
#include "splitter/crc32.h"
#include "splitter/jpeg_scan.h"

namespace tessel {
namespace {

constexpr size_t kHalf = 32;  // half the size of the captured block
constexpr size_t kShortestFrame = 20;

std::optional<size_t> FindSlice(CodecId codec, ByteSpan frame) {
  for (size_t nal = FindNal4(frame); nal < frame.size(); nal = FindNal4(frame, nal)) {
    const uint8_t header = frame[nal];
    if (codec == kCodecH264 ? IsAvcSlice(AvcNalType(header)) : IsHevcSlice(HevcNalType(header))) return nal;
  }
  return {};
}

}  // namespace

bool Watermark::Capture(CodecId codec, ByteSpan frame, uint32_t stamp_ms) {
  std::optional<size_t> start;
  if (codec == kCodecMjpeg) {
    start = FindJpegScan(frame);
    if (!start) return false;
  } else if ((codec == kCodecH264 || codec == kCodecH265) && frame.size() >= kShortestFrame) {
    start = FindSlice(codec, frame);
  }
  if (!start) return true;

  const ByteSpan data = frame.subspan(*start);
  if (data.size() >= kHalf) {
    std::copy_n(data.begin(), kHalf, block_.begin());
    std::copy_n(frame.end() - kHalf, kHalf, block_.begin() + kHalf);
  } else {
    block_.fill(0);
    std::copy(data.begin(), data.end(), block_.begin());
    std::copy(data.begin(), data.end(), block_.begin() + kHalf);
  }
  stamp_ms_ = stamp_ms;
  return true;
}

ByteSpan Watermark::DecryptWatermark(std::span<uint8_t> watermark, int rounds) const {
  uint8_t key[kAesBlock];
  const PrivateKeys keys = GetPrivateKeys();
  std::copy(keys.watermark.begin(), keys.watermark.end(), key);
  StoreLe32(key + keys.watermark.size(), Crc32Mpeg(block_));
  AES_DecryptBlocks(watermark.data(), watermark.size(), AES_ExpandKey(key, rounds));

  const ByteSpan block = FindWatermarkBlock(watermark);
  return block.size() == watermark.size() ? WatermarkPayload(block) : ByteSpan();
}

}  // namespace tessel
