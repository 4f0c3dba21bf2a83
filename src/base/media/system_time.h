// A date and a time of day, without a time zone.
#pragma once

#include <cstdint>

namespace tessel {

struct _TQ_SYSTEM_TIME_ {
  uint16_t year = 0;
  uint16_t month = 0;  // 1 to 12
  uint16_t day_of_week = 0;
  uint16_t day = 0;
  uint16_t hour = 0;
  uint16_t minute = 0;
  uint16_t second = 0;
  uint16_t milliseconds = 0;

  bool operator==(const _TQ_SYSTEM_TIME_&) const = default;
};
static_assert(sizeof(_TQ_SYSTEM_TIME_) == 16);

// Returns the milliseconds from the beginning of 1970 to `time`, without regard to time zones.
int64_t Milliseconds(const _TQ_SYSTEM_TIME_& time);

// Whether a difference between dates and stamps may result from a clock that was corrected or changed for daylight
// saving.
bool IsClockChange(int64_t difference_ms);

// Moves the time by a signed number of milliseconds, and the date if necessary. Doesn't change the day of the week.
void AdvanceSystemTime(int64_t delta_ms, _TQ_SYSTEM_TIME_* time);

}  // namespace tessel
