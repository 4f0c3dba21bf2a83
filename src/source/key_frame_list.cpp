#include "source/key_frame_list.h"

#include <tuple>

namespace tessel {
namespace {

// Halving by hand, since the list need not be sorted: the answer then is one of the places that fit.
template <class Value, class ValueOf>
size_t Locate(const CKeyFrameList& list, const Value& value, ValueOf value_of) {
  size_t low = 0, high = list.size() - 1;
  if (value <= value_of(list[low])) return low;
  if (value_of(list[high]) <= value) return high;
  while (high - low > 1) {
    const size_t middle = low + (high - low) / 2;
    (value_of(list[middle]) <= value ? low : high) = middle;
  }
  return low;
}

auto ToTheSecond(const _TQ_SYSTEM_TIME_& date) {
  return std::tuple(date.year, date.month, date.day, date.hour, date.minute, date.second);
}

}  // namespace

size_t LocateByTime(const CKeyFrameList& list, uint32_t time_ms) {
  return Locate(list, time_ms, [](const KeyFrameEntry& entry) { return entry.time_ms; });
}

size_t LocateByFrameNum(const CKeyFrameList& list, uint32_t frame_number) {
  return Locate(list, frame_number, [](const KeyFrameEntry& entry) { return entry.frame_number; });
}

size_t LocateByAbsTime(const CKeyFrameList& list, const _TQ_SYSTEM_TIME_& date) {
  return Locate(list, ToTheSecond(date), [](const KeyFrameEntry& entry) { return ToTheSecond(entry.time); });
}

}  // namespace tessel
