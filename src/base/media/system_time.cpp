#include "base/media/system_time.h"

#include <algorithm>

namespace tessel {
namespace {

constexpr int64_t kMsPerDay = 24 * 60 * 60 * 1000;

// Days since 1 March of year 0, so that a leap day is the last of its year.
int64_t DaysOf(int64_t year, int64_t month, int64_t day) {
  year -= month <= 2;
  const int64_t month_from_march = (month + 9) % 12;
  return 365 * year + year / 4 - year / 100 + year / 400 + (153 * month_from_march + 2) / 5 + day - 1;
}

void SetDate(int64_t days, _TQ_SYSTEM_TIME_* time) {
  const int64_t era = days / 146097;  // 400 years
  const int64_t day_of_era = days % 146097;
  const int64_t year_of_era = (day_of_era - day_of_era / 1460 + day_of_era / 36524 - day_of_era / 146096) / 365;
  const int64_t day_of_year = day_of_era - (365 * year_of_era + year_of_era / 4 - year_of_era / 100);
  const int64_t month_from_march = (5 * day_of_year + 2) / 153;
  time->day = static_cast<uint16_t>(day_of_year - (153 * month_from_march + 2) / 5 + 1);
  time->month = static_cast<uint16_t>(month_from_march < 10 ? month_from_march + 3 : month_from_march - 9);
  time->year = static_cast<uint16_t>(year_of_era + era * 400 + (time->month <= 2));
}

int64_t TimeOfDayMs(const _TQ_SYSTEM_TIME_& time) {
  return ((time.hour * 60 + time.minute) * 60 + time.second) * int64_t{1000} + time.milliseconds;
}

}  // namespace

int64_t Milliseconds(const _TQ_SYSTEM_TIME_& time) {
  return (DaysOf(time.year, time.month, time.day) - DaysOf(1970, 1, 1)) * kMsPerDay + TimeOfDayMs(time);
}

void AdvanceSystemTime(int64_t delta_ms, _TQ_SYSTEM_TIME_* time) {
  const int64_t sum = TimeOfDayMs(*time) + delta_ms;
  const int64_t day_step = sum >= 0 ? sum / kMsPerDay : -((-sum + kMsPerDay - 1) / kMsPerDay);
  const int64_t rest = sum - day_step * kMsPerDay;
  time->milliseconds = static_cast<uint16_t>(rest % 1000);
  time->second = static_cast<uint16_t>(rest / 1000 % 60);
  time->minute = static_cast<uint16_t>(rest / 60000 % 60);
  time->hour = static_cast<uint16_t>(rest / 3600000);
  // A time without a date (all zero) keeps none.
  if (day_step == 0 || time->month < 1 || time->month > 12 || time->day < 1) return;
  SetDate(std::max<int64_t>(0, DaysOf(time->year, time->month, time->day) + day_step), time);
}

}  // namespace tessel
