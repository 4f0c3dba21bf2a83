// Layered streams have key frames minutes apart and refresh in steps between them. They mark their pictures by
// reference priority (H.264) or temporal layer (H.265).
#pragma once

#include <cstdint>

#include "base/bytes/annex_b.h"

namespace tessel {

enum RefreshLevel : uint32_t {
  kRefreshNone = 0,
  kRefreshStep = 2,        // refers to the picture before it
  kRefreshOnKeyFrame = 3,  // refers to the last key frame alone: playing can begin here
};

inline RefreshLevel RefreshLevelOf(ByteSpan frame) {
  // NAL headers: slices of priority 1 and 2, trailing pictures of temporal layer 2 and 1.
  constexpr uint32_t kAvcStep = 0x21, kAvcOnKeyFrame = 0x41, kHevcStep = 0x0203, kHevcOnKeyFrame = 0x0202;
  for (size_t nal = FindNal4(frame); nal < frame.size(); nal = FindNal4(frame, nal)) {
    const uint32_t hevc_header = ByteReader(frame.subspan(nal)).U16();
    if (frame[nal] == kAvcStep || hevc_header == kHevcStep) return kRefreshStep;
    if (frame[nal] == kAvcOnKeyFrame || hevc_header == kHevcOnKeyFrame) return kRefreshOnKeyFrame;
  }
  return kRefreshNone;
}

}  // namespace tessel
