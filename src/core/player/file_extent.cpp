#include "core/player/file_extent.h"

#include <algorithm>
#include <cstdlib>

namespace tessel {

uint64_t GetFileFrameCount(const VideoTrackInfo& video) {
  return video.last_frame > video.first_frame ? std::min<uint64_t>(video.last_frame - video.first_frame, UINT32_MAX) + 1
                                              : 1;
}

uint64_t GetFileDuration(const VideoTrackInfo& video) { return video.last_time_ms - video.first_time_ms; }

bool DatesMatchStamps(const VideoTrackInfo& video) {
  constexpr int64_t kRounded = 2000;  // dates are often rounded down to the second
  if (video.starts_over || video.first_time.month == 0) return false;
  const int64_t by_dates = Milliseconds(video.last_time) - Milliseconds(video.first_time);
  return std::abs(by_dates - static_cast<int64_t>(GetFileDuration(video))) <= kRounded;
}

uint64_t CalculateFiletimeByGolbeTime(const _TQ_SYSTEM_TIME_& start, const _TQ_SYSTEM_TIME_& end) {
  return static_cast<uint64_t>(std::max<int64_t>(0, Milliseconds(end) - Milliseconds(start)));
}

}  // namespace tessel
