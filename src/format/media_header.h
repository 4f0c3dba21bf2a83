// The 40-byte media header with which recordings and streams of the native format normally begin. Applications also
// pass one when they open a live stream of a different container.
#pragma once

#include <array>
#include <cstdint>

#include "base/bytes/byte_reader.h"
#include "base/media/ids.h"
#include "base/media/media_info.h"

namespace tessel {

inline constexpr uint32_t kMediaHeaderSize = 40;
using MediaHeaderBytes = std::array<uint8_t, kMediaHeaderSize>;

// The video standards in older headers.
inline constexpr uint32_t kStandard625Lines = 0x1001;
inline constexpr uint32_t kStandard525Lines = 0x1002;

struct MediaHeader {
  SystemFormat system_format = kFormatUnknown;
  uint32_t video_codec = 0;  // a CodecId
  uint32_t audio_codec = 0;
  uint32_t channels = 0;
  uint32_t bits_per_sample = 0;
  uint32_t sample_rate = 0;
  uint32_t bit_rate = 0;
  // The members below are set only for older headers (4HOZ, 4MOZ, 4MQZ, 2MQZ).
  bool older = false;
  uint32_t width = 0;  // 0 if the header contains no valid size
  uint32_t height = 0;
  uint32_t encoder_version = 0;
  uint32_t video_standard = 0;
};

// Returns false for fewer than 40 bytes and for an unknown magic number.
bool ReadMediaHeader(ByteSpan bytes, MediaHeader* header);
// Writes a header in the current layout, even if `header` was read from an older one.
MediaHeaderBytes WriteMediaHeader(const MediaHeader& header);

AudioTrackInfo AudioTrackOf(const MediaHeader& header);
// Describes a stream or file using only its media header.
_TQ_MEDIA_INFO_ DescribeHeader(const MediaHeader& header);

// Decodes a picture size, which is either a size code, or width and height in one word. Older headers and the groups of
// the native format contain one. Returns false if the code is invalid, or if the size is not between 96 x 48 and 2560 x
// 1920 pixels.
bool ResolvePictureSize(uint32_t size_word, uint32_t video_standard, uint32_t* width, uint32_t* height);

}  // namespace tessel
