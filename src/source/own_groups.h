// The headers of Tessel's own format: a group for each picture, sound or data packet, and the blocks in it. How
// strictly they are checked is up to the reader: the probe must not take foreign bytes for groups, players forgive
// more.
#pragma once

#include "core/bytes/byte_reader.h"
#include "core/media/system_time.h"

namespace tessel {

struct ZorGroupHeader {
  static constexpr uint32_t kSize = 48;
  static constexpr uint32_t kVideo = 0x1000;  // kinds
  static constexpr uint32_t kOther = 0x1001;
  static constexpr uint32_t kKeyFrame = 0x1001;  // type

  uint32_t start_word = 0;  // 1; damage is passed by looking for it
  uint32_t frame_number = 0;
  uint32_t stamp_64 = 0;  // in 1/64 s
  uint32_t kind = 0;
  uint32_t blocks = 0;     // that follow
  uint32_t size_word = 0;  // see ResolvePictureSize
  uint32_t type = 0;
  uint32_t frame_rate = 0;
  uint32_t packed_time = 0;
};

// Zeros past the end: ask Ok().
inline ZorGroupHeader ReadGroupHeader(ByteReader* bytes) {
  constexpr uint32_t kBias = 0x1000;  // stored with these numbers, so that none of them looks like the start word
  ZorGroupHeader header;
  header.start_word = bytes->L32();
  header.frame_number = bytes->L32() - kBias;
  header.stamp_64 = bytes->L32();
  header.kind = bytes->L32();
  header.blocks = bytes->L32() - kBias;
  header.size_word = bytes->L32();
  header.type = bytes->L32();
  header.frame_rate = bytes->L32() - kBias;
  bytes->Skip(12);
  header.packed_time = bytes->L32();
  return header;
}

// Of a group's packed_time.
inline _TQ_SYSTEM_TIME_ DateOf(uint32_t packed) {
  const auto bits = [packed](int from, int count) {
    return static_cast<uint16_t>(packed >> from & ((1u << count) - 1));
  };
  _TQ_SYSTEM_TIME_ date;
  date.year = static_cast<uint16_t>(2000 + bits(26, 6));
  date.month = bits(22, 4);
  date.day = bits(17, 5);
  date.hour = bits(12, 5);
  date.minute = bits(6, 6);
  date.second = bits(0, 6);
  return date;
}

struct ZorBlockHeader {
  static constexpr uint32_t kSize = 20;

  uint16_t type = 0;
  uint32_t payload_size = 0;  // the payload follows
};
inline bool IsAudioBlock(uint32_t type) { return type == 0x1001 || type == 0x1002; }
inline bool IsVideoBlock(uint32_t type) { return type >= 0x1003 && type <= 0x1005; }

inline ZorBlockHeader ReadBlockHeader(ByteReader* bytes) {
  ZorBlockHeader header;
  header.type = bytes->L16();
  bytes->Skip(14);
  header.payload_size = bytes->L32();
  return header;
}

// Where the next group may begin, at or behind `from`; bytes.size() when there is none.
size_t FindGroup(ByteSpan bytes, size_t from = 0);

}  // namespace tessel
