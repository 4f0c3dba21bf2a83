#include <string_view>

#include "source/own_groups.h"
#include "source/probe/container_probes.h"

namespace tessel {
namespace {

bool IsGroup(const ZorGroupHeader& group) {
  const uint32_t width = group.size_word & 0xFFFF, height = group.size_word >> 16;
  const bool video = group.kind == ZorGroupHeader::kVideo;
  const bool known_type = (group.type >= 0x1001 && group.type <= 0x1007) || group.type == 0x2001 ||
                          group.type == 0x3001 || group.type == 0x4001 || group.type == 0x5001 || group.type == 0x6001;
  return group.start_word == 1 && (video || group.kind == ZorGroupHeader::kOther) && group.blocks <= (video ? 3 : 6) &&
         known_type && (!video || (width >= 96 && width <= 2560 && height >= 48 && height <= 1920));
}

bool IsBlock(const ZorBlockHeader& block, const ZorGroupHeader& group) {
  const uint32_t width = group.size_word & 0xFFFF, height = group.size_word >> 16;
  const bool known_type = IsAudioBlock(block.type) || IsVideoBlock(block.type) || block.type == 0x2001 ||
                          block.type == 0x2002 || (block.type >= 0x3001 && block.type <= 0x3005) ||
                          block.type == 0x4001 || (block.type >= 0x5001 && block.type <= 0x5003) ||
                          (block.type >= 0x6001 && block.type <= 0x6003);
  const uint32_t longest = IsAudioBlock(block.type) ? 1024 : IsVideoBlock(block.type) ? width * height * 3 / 2 : 4096;
  return known_type && block.payload_size >= 4 && block.payload_size <= longest;
}

CodecId VideoCodecOf(ByteSpan picture) {
  switch (LoadBe32(picture.data())) {
    case 0x000001B6:
    case 0x000001B0:
      return kCodecMpeg4;
    case 0x00000100:
    case 0x000001B8:
      return kCodecMpeg2;
    case 0x00000001:
      return kCodecH264;
    case 0xFFD8FFFE:
      return kCodecMjpeg;
    default:
      return kCodecOwnH264;
  }
}

void NameAudio(size_t block_size, MediaHeader* found) {
  constexpr size_t kG7221Block = 80, kG711Block = 640;
  if (block_size != kG7221Block && block_size != kG711Block) return;
  found->audio_codec = block_size == kG7221Block ? kCodecG7221 : kCodecG711Mu;
  found->sample_rate = block_size == kG7221Block ? 16000 : 8000;
  found->bit_rate = 16000;
  found->channels = 1;
  found->bits_per_sample = 16;
}

enum class Group { kWhole, kCutOff, kNone };

Group ReadGroup(ByteReader* bytes, MediaHeader* found) {
  const ZorGroupHeader group = ReadGroupHeader(bytes);
  if (!bytes->Ok()) return Group::kCutOff;
  if (!IsGroup(group)) return Group::kNone;
  for (uint32_t i = 0; i < group.blocks; ++i) {
    const ZorBlockHeader block = ReadBlockHeader(bytes);
    if (!bytes->Ok()) return Group::kCutOff;
    if (!IsBlock(block, group)) return Group::kNone;
    const ByteSpan payload = bytes->Take(block.payload_size);
    if (!bytes->Ok()) return Group::kCutOff;
    if (group.kind == ZorGroupHeader::kVideo) {
      if (found->video_codec == kCodecNone && IsVideoBlock(block.type)) found->video_codec = VideoCodecOf(payload);
    } else if (found->audio_codec == kCodecNone && IsAudioBlock(block.type)) {
      NameAudio(payload.size(), found);
    }
  }
  return Group::kWhole;
}

// Reads groups until they have named both codecs.
bool ScanGroups(ByteSpan bytes, MediaHeader* found) {
  MediaHeader named{.system_format = kFormatOwn};
  size_t at = FindGroup(bytes);
  while (at < bytes.size() && (named.video_codec == kCodecNone || named.audio_codec == kCodecNone)) {
    ByteReader group(bytes.subspan(at));
    const Group result = ReadGroup(&group, &named);
    if (result == Group::kCutOff) break;
    at = FindGroup(bytes, at + (result == Group::kWhole ? group.Position() : 1));
  }
  if (named.video_codec == kCodecNone && named.audio_codec == kCodecNone) return false;
  *found = named;
  return true;
}

}  // namespace

bool ProbeOwnFormat(ByteSpan bytes, MediaHeader* found) {
  MediaHeader header, named;
  if (bytes.size() < kMediaHeaderSize) return false;
  if (!ReadMediaHeader(bytes, &header)) return ScanGroups(bytes, found);
  if (header.older && header.width == 0) return false;
  // Streams of any container may begin with a current header: the groups behind it decide.
  if (bytes.size() > kMediaHeaderSize) {
    const bool groups = ScanGroups(bytes.subspan(kMediaHeaderSize), &named);
    if (!groups && !header.older) return false;
    if (groups) header.system_format = kFormatOwn;
    if (named.video_codec != kCodecNone) header.video_codec = named.video_codec;
  }
  *found = header;
  return true;
}

}  // namespace tessel
