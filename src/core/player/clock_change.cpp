#include "core/player/clock_change.h"

#include "base/media/system_time.h"

namespace tessel {
namespace {

constexpr int64_t kSecondsPerDay = 24 * 60 * 60;
constexpr int64_t kMarginS = 10;  // the clocks of a site's cameras may differ by some seconds
constexpr int kLastWeek = 4;

// Returns the first `weekday` of a month, in days since 1970. Weekday 0 is Sunday; month 12 is the next January.
int64_t FirstWeekday(uint16_t year, int month_from_0, int weekday) {
  const _TQ_SYSTEM_TIME_ first{.year = static_cast<uint16_t>(year + month_from_0 / 12),
                               .month = static_cast<uint16_t>(month_from_0 % 12 + 1),
                               .day = 1};
  const int64_t day = Milliseconds(first) / 1000 / kSecondsPerDay;
  constexpr int kThursday = 4;  // 1 January 1970
  return day + (weekday - (day + kThursday) % 7 + 7) % 7;
}

}  // namespace

std::optional<ClockChange> ClockChange::Of(const ClockChangeRule& rule, uint16_t year) {
  const int shift_minutes = rule[1], month = rule[7], week = rule[8], weekday = rule[9];
  const int hour = rule[10], minute = rule[11];
  if (rule[0] == 0 || month > 11 || week > kLastWeek || weekday > 6 || hour > 23 || minute > 59) return {};
  const int64_t day =
      week == kLastWeek ? FirstWeekday(year, month + 1, weekday) - 7 : FirstWeekday(year, month, weekday) + 7 * week;
  const int64_t moment_s = day * kSecondsPerDay + (hour * 60 + minute) * 60;
  return ClockChange(moment_s, moment_s - shift_minutes * 60);
}

bool ClockChange::IsNear(int64_t time_ms, bool backwards) const {
  const int64_t ahead_s = backwards ? time_ms / 1000 - shifted_s_ : moment_s_ - time_ms / 1000;
  return ahead_s >= 1 && ahead_s <= kMarginS;
}

// Playback has passed the change if the dates have jumped against the direction of play, as in autumn. It has also
// passed it if the dates have continued beyond the change, as in spring or at the end of the repeated hour.
bool ClockChange::IsOver(int64_t time_ms, bool backwards) const {
  const int64_t time_s = time_ms / 1000;
  const int64_t since_jump_s = backwards ? moment_s_ - time_s : time_s - shifted_s_;
  const int64_t beyond_s = backwards ? shifted_s_ - time_s : time_s - moment_s_;
  return (since_jump_s >= kMarginS && since_jump_s <= 2 * kMarginS) || beyond_s >= kMarginS;
}

}  // namespace tessel
