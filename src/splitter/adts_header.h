// MP4 files and most RTP streams contain AAC frames without headers. The decoder expects an ADTS header before each
// frame (ISO/IEC 13818-7, 6.2).
#pragma once

#include <algorithm>
#include <cstdint>

#include "base/bytes/byte_reader.h"
#include "format/aac_rates.h"
#include "format/frame_buffer.h"

namespace tessel {

inline constexpr size_t kAdtsHeaderSize = 7;

// Appends an ADTS header for a frame of `frame_size` bytes, always with the low-complexity profile. Returns false if
// the frame is too long for the header's length field, or if `frame` cannot grow.
inline bool AppendAdtsHeader(uint32_t sample_rate, uint32_t channels, size_t frame_size, FrameBuffer* frame) {
  constexpr uint64_t kSyncWithoutCrc = 0xFFF9, kLowComplexity = 1, kVariableRate = 0x7FF, kLongest = 0x1FFF;
  constexpr uint64_t kDefaultRateIndex = 8;  // 16 kHz, which cameras use unless the stream states a rate
  const uint64_t length = kAdtsHeaderSize + frame_size;
  if (length > kLongest) return false;
  const auto rate = std::ranges::find(kAacSampleRates, sample_rate);
  const uint64_t rate_index = rate == kAacSampleRates.end() ? kDefaultRateIndex : rate - kAacSampleRates.begin();
  const uint64_t bits = kSyncWithoutCrc << 40 | kLowComplexity << 38 | rate_index << 34 | uint64_t{channels & 7} << 30 |
                        length << 13 | kVariableRate << 2;
  uint8_t header[kAdtsHeaderSize];
  for (size_t i = 0; i < kAdtsHeaderSize; ++i) header[i] = static_cast<uint8_t>(bits >> 8 * (kAdtsHeaderSize - 1 - i));
  return frame->Append(header);
}

// Whether the bytes begin with an ADTS header. Its first 12 bits are ones, which no AAC frame begins with.
inline bool BeginsWithAdtsHeader(ByteSpan bytes) {
  return bytes.size() >= kAdtsHeaderSize && (LoadBe16(bytes.data()) & 0xFFF6) == 0xFFF0;
}

}  // namespace tessel
