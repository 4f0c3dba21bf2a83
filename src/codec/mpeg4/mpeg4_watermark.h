// Extracts the watermark that is hidden in an MPEG-4 stream. Each macroblock of an I-VOP contains two bits, the
// parities of its chroma DC levels.
#pragma once

#include <cstdint>
#include <span>

#include "codec/common/watermark_block.h"

namespace tessel {

// Collects bits until the buffer is full. It has room for the bits of one VOP, so those of later VOPs are ignored.
class Mpeg4Watermark {
 public:
  static constexpr int kMacroblocksPerByte = 4;

  Mpeg4Watermark() = default;
  explicit Mpeg4Watermark(std::span<uint8_t> cleared) : buffer_(cleared) {}

  // Adds the bits of a macroblock. `levels` contains its six blocks, to which the prediction has been added.
  void Mpeg4ExtractWatermarkBits(const int16_t* levels) {
    if (bits_ == 8 * buffer_.size()) return;
    buffer_[bits_ / 8] |= static_cast<uint8_t>(((levels[4 * 64] & 1) | (levels[5 * 64] & 1) << 1) << bits_ % 8);
    bits_ += 2;
  }

  // Returns the payload, or an empty span until it is complete. Watermarks have one of two names, but this codec
  // accepts only ZWMI.
  ByteSpan Payload() const {
    const ByteSpan payload = WatermarkPayload(buffer_.first(bits_ / 8));
    return !payload.empty() && buffer_[0] == 'Z' ? payload : ByteSpan();
  }
  const uint8_t* PayloadPlace() const { return buffer_.data() + kWatermarkHeaderSize; }

 private:
  std::span<uint8_t> buffer_;
  size_t bits_ = 0;
};

}  // namespace tessel
