#include "source/key_frame_list.h"

#include <algorithm>
#include <cstdlib>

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

}  // namespace

size_t LocateByTime(const CKeyFrameList& list, uint32_t time_ms) {
  return Locate(list, time_ms, [](const KeyFrameEntry& entry) { return entry.time_ms; });
}

size_t LocateByFrameNum(const CKeyFrameList& list, uint32_t frame_number) {
  return Locate(list, frame_number, [](const KeyFrameEntry& entry) { return entry.NumberShown(); });
}

// A camera's clock may be put back, and then tells the same hour twice. What it never told is nearest to something.
size_t LocateByAbsTime(const CKeyFrameList& list, const _TQ_SYSTEM_TIME_& date) {
  _TQ_SYSTEM_TIME_ second = date;
  second.milliseconds = 999;
  const int64_t wanted = Milliseconds(second);
  const auto holds = [wanted](const KeyFrameEntry& entry, const KeyFrameEntry& next) {
    return Milliseconds(entry.time) <= wanted && wanted < Milliseconds(next.time);
  };
  const auto distance = [wanted](const KeyFrameEntry& entry) { return std::abs(Milliseconds(entry.time) - wanted); };
  auto found = std::ranges::adjacent_find(list, holds);
  if (found == list.end()) found = std::ranges::min_element(list, {}, distance);
  return static_cast<size_t>(found - list.begin());
}

}  // namespace tessel
