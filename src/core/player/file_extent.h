// How many pictures a recording has and how long it lasts.
#pragma once

#include <cstdint>

#include "base/media/media_info.h"

namespace tessel {

// Returns the number of pictures, which is at least 1. If the pictures of a file have no numbers, the result is 1 until
// the file has been scanned.
uint64_t GetFileFrameCount(const VideoTrackInfo& video);

// Returns the milliseconds from the first picture to the last one.
uint64_t GetFileDuration(const VideoTrackInfo& video);

// Whether the dates of the first and the last picture are as far apart as their stamps. If recordings were joined whose
// stamps start over, they aren't, and neither if there are pauses that the stamps leave out.
bool DatesMatchStamps(const VideoTrackInfo& video);

// Returns the milliseconds from start to end, or 0 if the end is not after the start.
uint64_t CalculateFiletimeByGolbeTime(const _TQ_SYSTEM_TIME_& start, const _TQ_SYSTEM_TIME_& end);

}  // namespace tessel
