#include "render/frame_pacing.h"

#include <algorithm>

namespace tessel {
namespace {

// Whether pictures may be this far apart in a normal recording. Some contain only key frames, or one picture every few
// seconds.
bool IsTypicalStep(uint32_t step_ms) {
  struct Range {
    uint32_t shortest_ms, longest_ms;
  };
  constexpr Range kTypical[] = {{0, 1300}, {1500, 2500}, {3500, 4500}, {7500, 8500}, {15'200, 16'800}};
  return std::ranges::any_of(kTypical,
                             [&](Range range) { return step_ms >= range.shortest_ms && step_ms <= range.longest_ms; });
}

}  // namespace

// Also works after the stamps have wrapped, because the played time is reduced to 32 bits too.
FramePacing::Due FramePacing::CheckFrameDue(const Frame& next, bool reverse, uint32_t* ticks, uint32_t period_ms,
                                            int32_t speed) {
  const auto ahead = [reverse](uint32_t later, uint32_t earlier) {
    return reverse ? earlier - later : later - earlier;
  };
  if (restart_.exchange(false) || ahead(next.number, last_.number) != (last_.computed ? 0 : 1) ||
      !IsTypicalStep(ahead(next.stamp_ms, last_.stamp_ms))) {
    *ticks = 0;
    base_stamp_ms_ = next.stamp_ms;
    return kNow;
  }
  const uint64_t elapsed_ms = uint64_t{*ticks} * period_ms;
  const uint64_t played_ms = speed < 0 ? elapsed_ms / -int64_t{speed} : elapsed_ms * speed;
  const auto early_ms = static_cast<int32_t>(ahead(next.stamp_ms, base_stamp_ms_) - played_ms);
  const int64_t half = period_ms / 2;
  return early_ms > half ? kNotYet : early_ms >= -half ? kNow : kLate;
}

}  // namespace tessel
