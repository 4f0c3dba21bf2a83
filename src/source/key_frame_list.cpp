#include "source/key_frame_list.h"

#include <algorithm>
#include <tuple>

namespace tessel {
namespace {

auto InOrder(const _TQ_SYSTEM_TIME_& time) {
  return std::tie(time.year, time.month, time.day, time.hour, time.minute, time.second);
}

}  // namespace

size_t FindKeyFrame(const CKeyFrameList& list, _TQ_POS_TYPE_ kind, const _TQ_POS_INFO_& place) {
  const auto not_behind = [&](const KeyFrameEntry& entry) {
    switch (kind) {
      case kPosTime:
        return entry.time_ms <= place.value;
      case kPosFrame:
        return entry.frame_number + entry.leading <= place.value;
      default:
        return InOrder(entry.time) <= InOrder(place.time);
    }
  };
  const auto behind = std::partition_point(list.begin(), list.end(), not_behind);
  return behind == list.begin() ? 0 : static_cast<size_t>(behind - list.begin()) - 1;
}

}  // namespace tessel
