// A watermark proves that a picture is unchanged since the camera created it. It can only be decrypted with a key
// derived from that picture.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "base/bytes/byte_reader.h"
#include "base/media/ids.h"

namespace tessel {

class Watermark {
 public:
  // Stores the bytes of a picture from which the key of its watermark is derived. Returns false for a JPEG picture
  // without a scan, which can't be shown.
  bool Capture(CodecId codec, ByteSpan frame, uint32_t stamp_ms);
  void Forget() { stamp_ms_.reset(); }

  // Whether the last captured picture has this stamp.
  bool BelongsTo(uint32_t stamp_ms) const { return stamp_ms_ == stamp_ms; }

  static bool IsEncryptedLength(size_t length) { return length >= kShortest && length <= kLongest && length % 4 == 0; }
  // Decrypts a watermark in place and returns its payload, or nothing if the watermark doesn't match the picture.
  ByteSpan DecryptWatermark(std::span<uint8_t> watermark, int rounds) const;

 private:
  static constexpr size_t kShortest = 16, kLongest = 256;

  std::array<uint8_t, 64> block_{};
  std::optional<uint32_t> stamp_ms_;
};

}  // namespace tessel
