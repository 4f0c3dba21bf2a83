#include "core/player/arrival_stamp.h"

#include <cstring>

namespace tessel {
namespace {

constexpr size_t kGroupHeader = 48;
constexpr size_t kBlockHeader = 20;

bool IsGroupKind(uint32_t kind) {
  return (kind >= 0x1001 && kind <= 0x1007) || kind == 0x2001 || kind == 0x3001 || kind == 0x4001 || kind == 0x5001;
}

std::optional<uint32_t> OwnFormatStamp(ByteSpan bytes, uint32_t video_codec) {
  for (size_t at = 0; at + kGroupHeader + kBlockHeader <= bytes.size(); ++at) {
    const uint8_t* const group = bytes.data() + at;
    const uint32_t type = LoadLe32(group + 12);
    const uint32_t blocks = LoadLe32(group + 16);
    if (LoadLe32(group) != 1 || (type != 0x1000 && type != 0x1001) || blocks < 0x1000 || blocks > 0x1010 ||
        !IsGroupKind(LoadLe32(group + 24))) {
      continue;
    }
    const uint8_t* const block = group + kGroupHeader;
    const uint32_t block_type = LoadLe16(block);
    if (block_type < 0x1003 || block_type > 0x1005 || LoadLe32(block + 16) > 0xFA000) return {};
    const uint32_t fine = LoadLe16(group + 32);
    const bool has_fine = (video_codec == kCodecOwnH264 || video_codec == kCodecH264) && (fine & 0x8000) != 0;
    // The group time counts 1/64 s; in 64 bits, since the product wraps after 18 hours.
    return static_cast<uint32_t>(uint64_t{LoadLe32(group + 8)} * 1000 / 64) + (has_fine ? fine & 15 : 0);
  }
  return {};
}

std::optional<uint32_t> PesStamp(ByteSpan bytes) {
  size_t at = 0;
  while (at + 14 <= bytes.size()) {
    const uint8_t* const pes = bytes.data() + at;
    if (pes[0] != 0 || pes[1] != 0 || pes[2] != 1) {
      ++at;
      continue;
    }
    if (pes[3] == 0xBD || pes[3] == 0xBF) {  // private data may hold anything
      at += 6 + LoadBe16(pes + 4);
      continue;
    }
    const bool has_stamp = pes[3] == 0xE0 && (pes[6] & 0xC0) == 0x80 && (pes[7] & 0x80) != 0 &&
                           (pes[9] & 0xE1) == 0x21 && (pes[11] & 1) != 0 && (pes[13] & 1) != 0;
    if (has_stamp) {
      const uint64_t high = pes[9] >> 1 & 7;
      const uint64_t middle = LoadBe16(pes + 10) >> 1;
      const uint64_t low = LoadBe16(pes + 12) >> 1;
      const uint64_t pts = high << 30 | middle << 15 | low;
      return static_cast<uint32_t>(pts / 90);
    }
    at += 3;
  }
  return {};
}

}  // namespace

std::optional<uint32_t> FindArrivalStamp(ByteSpan bytes, const _TQ_MEDIA_INFO_& info) {
  switch (info.system_format) {
    case kFormatOwn:
      return OwnFormatStamp(bytes, info.video[0].codec);
    case kFormatProgramStream:
    case kFormatTransportStream:
      return PesStamp(bytes);
    case kFormatRtp:
      if (bytes.size() <= 12 || bytes[1] != 0xE0) return {};
      return LoadBe32(&bytes[4]) / 90;
    default:
      return {};
  }
}

}  // namespace tessel
