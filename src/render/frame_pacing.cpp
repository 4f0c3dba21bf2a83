#include "render/frame_pacing.h"

#include <cstdlib>

namespace tessel {
namespace {

// Recordings may hold only key pictures, or one picture every few seconds: such steps are no jumps.
bool IsUsualStep(int32_t step_ms) {
  const auto near = [&](int32_t usual_ms, int32_t tolerance_ms) {
    return std::abs(step_ms - usual_ms) <= tolerance_ms;
  };
  return step_ms >= 0 && (step_ms <= 700 || near(1000, 300) || near(2000, 500) || near(4000, 500) || near(8000, 500) ||
                          near(16000, 800));
}

}  // namespace

int FramePacing::CheckFrameDue(const Frame& next, bool reverse, uint32_t* ticks, uint32_t period_ms, int32_t speed) {
  const int32_t sign = reverse ? -1 : 1;
  const int32_t step_ms = sign * static_cast<int32_t>(next.stamp_ms - last_.stamp_ms);
  const bool follows = next.number == last_.number + static_cast<uint32_t>(sign);
  if (restart_.exchange(false) || !follows || !IsUsualStep(step_ms)) {
    *ticks = 0;
    base_stamp_ms_ = next.stamp_ms;
    return 1;
  }
  const double factor = speed > 0 ? speed : speed < 0 ? -1.0 / speed : 0.0;
  const int64_t played_ms = static_cast<int64_t>(static_cast<double>(uint64_t{*ticks} * period_ms) * factor);
  const int64_t early_ms = sign * static_cast<int32_t>(next.stamp_ms - base_stamp_ms_) - played_ms;
  const int64_t half = period_ms / 2;
  return early_ms > half ? 0 : early_ms >= -half ? 1 : -1;
}

}  // namespace tessel
