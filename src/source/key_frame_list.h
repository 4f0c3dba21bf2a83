// The key frames of a file: the places where playback can start.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "core/media/media_info.h"

namespace tessel {

struct KeyFrameEntry {
  uint64_t offset = 0;        // in the file; 0 with MP4, whose splitter finds frames by number
  uint64_t time_ms = 0;       // since the first key frame
  uint64_t frame_number = 0;  // as the index counts: some containers from 0, some from 1
  uint32_t size = 0;          // in the file; 0 = not known
  _TQ_SYSTEM_TIME_ time{};    // zero when the file carries no date
  // Pictures that are decoded behind this one and shown before it. They need the key frame before this one.
  uint32_t leading = 0;
  // Some recordings can also be entered at P frames, once the key frame before them is decoded: it begins
  // `reference_distance` bytes before this one and has `reference_size` bytes. Size 0: decodes by itself.
  uint32_t reference_size = 0;
  uint32_t reference_distance = 0;
};

// In the order of the file, so that numbers and times rise.
using CKeyFrameList = std::vector<KeyFrameEntry>;

// The last key frame at or before the place; the first one for a place before it. `list` must not be empty, and `kind`
// is not a ratio.
size_t FindKeyFrame(const CKeyFrameList& list, _TQ_POS_TYPE_ kind, const _TQ_POS_INFO_& place);
inline size_t FindKeyFrame(const CKeyFrameList& list, _TQ_POS_TYPE_ kind, uint32_t value) {  // a time or a frame
  _TQ_POS_INFO_ place;
  place.value = value;
  return FindKeyFrame(list, kind, place);
}

}  // namespace tessel
