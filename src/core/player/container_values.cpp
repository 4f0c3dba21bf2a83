#include "core/player/container_values.h"

#include <algorithm>
#include <cmath>

#include "core/player/file_extent.h"
#include "format/stamp_ticks.h"

namespace tessel {

ContainerValues::ContainerValues(ModuleChain& chain) {
  const _TQ_MEDIA_INFO_ info = chain.MediaInfo();
  first_date_ = info.video[0].first_time;
  duration_ms_ = static_cast<int64_t>(GetFileDuration(info.video[0]));
  wrap_ms_ = (int64_t{1} << 32) / std::max(1u, TicksPerMs(info.system_format));
  stamps_repeat_ = info.video[0].stamps_repeat;
  chain.splitter.GetStreamValues(&first_ms_, &first_number_);
}

int64_t ContainerValues::TimeOf(const ParsedFrameInfo& frame) const {
  if (near_ms_ || !stamps_repeat_) return TimeOf(frame.absolute_stamp_ms);
  const int64_t by_date = TimeOf(frame.time), time_ms = ClosestTo(by_date, frame.absolute_stamp_ms);
  return IsClockChange(by_date - time_ms) ? time_ms : -1;
}

int64_t ContainerValues::TimeOf(uint32_t stamp_ms) const {
  if (near_ms_ && stamps_repeat_) return ClosestTo(*near_ms_, stamp_ms);
  const int64_t time_ms = int64_t{stamp_ms} - first_ms_;
  const bool wrapped = time_ms < 0 && time_ms + wrap_ms_ <= duration_ms_ + 1;  // may have been rounded up
  return wrapped ? time_ms + wrap_ms_ : time_ms;
}

int64_t ContainerValues::TimeOf(const _TQ_SYSTEM_TIME_& date) const {
  return Milliseconds(date) - Milliseconds(first_date_);
}

// Returns the one of a stamp's possible times that is closest to `near_ms`. Some recorders leave out the highest bit,
// so their stamps repeat after half the usual time.
int64_t ContainerValues::ClosestTo(int64_t near_ms, uint32_t stamp_ms) const {
  const int64_t time_ms = int64_t{stamp_ms} - first_ms_;
  const double shortest_ms = static_cast<double>(wrap_ms_) / 2;
  return time_ms + std::llround(std::round(static_cast<double>(near_ms - time_ms) / shortest_ms) * shortest_ms);
}

int32_t ContainerValues::NumberOf(const ParsedFrameInfo& frame) const {
  return static_cast<int32_t>(frame.absolute_frame_number - first_number_);
}

ParsedFrameInfo ContainerValues::Recount(ParsedFrameInfo frame) const {
  frame.stamp_ms = static_cast<uint32_t>(TimeOf(frame));
  frame.frame_number = static_cast<uint32_t>(NumberOf(frame));
  return frame;
}

}  // namespace tessel
