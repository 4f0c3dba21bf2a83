#include "source/group_limits.h"

#include <algorithm>

namespace tessel {
namespace {

bool IsAmong(uint32_t type, std::span<const GroupLimits::Types> known) {
  return std::ranges::any_of(known, [type](const auto& types) { return type >= types.first && type <= types.last; });
}

}  // namespace

bool CheckGroupHeader(const ZorGroupHeader& group, const GroupLimits& limits) {
  const bool video = group.kind == ZorGroupHeader::kVideo;
  return group.start_word == ZorGroupHeader::kStartWord && (video || group.kind == ZorGroupHeader::kOther) &&
         group.blocks <= (video ? limits.video_blocks : limits.other_blocks) && IsAmong(group.type, limits.group_types);
}

bool CheckBlockHeader(const ZorBlockHeader& block, const GroupLimits& limits) {
  const uint64_t longest = IsVideoBlock(block.type)   ? limits.picture_payload
                           : IsAudioBlock(block.type) ? limits.audio_payload
                                                      : limits.data_payload;
  return IsAmong(block.type, limits.block_types) && block.payload_size >= limits.shortest_payload &&
         block.payload_size <= longest;
}

}  // namespace tessel
