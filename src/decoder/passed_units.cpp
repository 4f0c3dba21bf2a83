#include "decoder/passed_units.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <utility>

namespace tessel {

// The pump reads up to the first unit that is shown after a key frame, and no further until that key frame is on the
// screen. So a second such unit means that it was shown, and older units can go.
void PassedUnits::Add(const VideoUnit& unit) {
  constexpr size_t kMostBytes = 32u << 20;
  const auto last = std::find_if(units_.rbegin(), units_.rend(), std::mem_fn(&VideoUnit::IsKey));
  const auto key = last == units_.rend() ? units_.end() : std::prev(last.base());
  const auto follows_key = [&](const VideoUnit& passed) {
    return !passed.IsKey() && static_cast<int32_t>(passed.info.stamp_ms - key->info.stamp_ms) > 0;
  };
  if (!unit.IsKey() && key == units_.end()) return;
  if (unit.IsKey() || std::any_of(key, units_.end(), follows_key)) DropBefore(key);
  units_.push_back(unit);
  bytes_ += unit.bytes.size();
  if (bytes_ > kMostBytes) Clear();
}

void PassedUnits::DropBefore(std::deque<VideoUnit>::iterator unit) {
  for (auto passed = units_.begin(); passed != unit; ++passed) bytes_ -= passed->bytes.size();
  units_.erase(units_.begin(), unit);
}

void PassedUnits::Clear() {
  units_.clear();
  bytes_ = 0;
}

std::deque<VideoUnit> PassedUnits::TakeFrom(uint32_t stamp_ms) {
  std::deque<VideoUnit> units = std::exchange(units_, {});
  bytes_ = 0;
  const auto key = std::find_if(units.rbegin(), units.rend(), [&](const VideoUnit& unit) {
    return unit.IsKey() && static_cast<int32_t>(unit.info.stamp_ms - stamp_ms) <= 0;
  });
  units.erase(units.begin(), key == units.rend() ? units.end() : std::prev(key.base()));
  return units;
}

}  // namespace tessel
