// Finds out which temporal layer a picture belongs to. Layered streams mark their pictures by nal_ref_idc (H.264) or
// TemporalId (H.265).
#pragma once

#include "base/bytes/annex_b.h"
#include "base/media/frame_info.h"

namespace tessel {

// Returns the layer of a picture that is not a key frame.
inline PictureLayer LayerOf(ByteSpan picture) {
  // These are NAL headers of H.264 slices with a nal_ref_idc of 1 and 2, and of H.265 trailing pictures with a
  // TemporalId of 2 and 1.
  constexpr uint32_t kAvcSkippable = 0x21, kAvcNeeded = 0x41, kHevcSkippable = 0x0203, kHevcNeeded = 0x0202;
  for (size_t nal = FindNal4(picture); nal < picture.size(); nal = FindNal4(picture, nal)) {
    const uint32_t hevc_header = ByteReader(picture.subspan(nal)).U16();
    if (picture[nal] == kAvcSkippable || hevc_header == kHevcSkippable) return kLayerSkippable;
    if (picture[nal] == kAvcNeeded || hevc_header == kHevcNeeded) return kLayerNeeded;
  }
  return kLayerNone;
}

}  // namespace tessel
