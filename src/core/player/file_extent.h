// How many pictures a recording has and how long it lasts.
#pragma once

#include <cstdint>

#include "base/media/media_info.h"

namespace tessel {

// At least 1; exactly 1 also while a file whose pictures carry no numbers has not been scanned.
uint64_t GetFileFrameCount(const VideoTrackInfo& video);

// Milliseconds from the first picture to the last one.
uint64_t GetFileDuration(const VideoTrackInfo& video);

// Milliseconds from start to end; 0 when the end is not after the start.
uint64_t CalculateFiletimeByGolbeTime(const _TQ_SYSTEM_TIME_& start, const _TQ_SYSTEM_TIME_& end);

}  // namespace tessel
