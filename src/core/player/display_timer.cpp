#include "core/player/display_timer.h"

#include <algorithm>
#include <utility>

#include "base/os/port_lock.h"
#include "core/player/play_status.h"

namespace tessel {

bool DisplayTimer::Start(bool live, std::function<void()> tick) {
  std::lock_guard lock(mutex_);
  live_ = live;
  base_period_ms_ = kDefaultPeriodMs;
  timer_ = SYS_CreateTimer(Period(), std::move(tick));
  return timer_ != nullptr;
}

void DisplayTimer::Stop() {
  std::unique_lock lock(mutex_);
  std::unique_ptr<SysTimer> timer = std::move(timer_);
  lock.unlock();
  if (!timer) return;
  PortLock::Waits lends;
  timer.reset();
}

void DisplayTimer::SetBasePeriod(uint32_t period_ms) {
  std::lock_guard lock(mutex_);
  base_period_ms_ = period_ms;
  if (timer_) timer_->SetPeriod(Period());
}

void DisplayTimer::SetSpeed(int32_t speed) {
  std::lock_guard lock(mutex_);
  speed_ = speed;
  if (timer_) timer_->SetPeriod(Period());
}

uint32_t DisplayTimer::GetDisplayPeriod() {
  std::lock_guard lock(mutex_);
  return Period();
}

// Returns the timer's period within sensible limits, because a stream may state any frame rate.
uint32_t DisplayTimer::Period() const {
  constexpr float kLongestPeriodMs = 16 * 16000;
  if (live_) return kLivePeriodMs;
  const float period_ms = static_cast<float>(base_period_ms_) / SpeedFactor(speed_);
  return static_cast<uint32_t>(std::clamp(period_ms, 1.0f, kLongestPeriodMs));
}

}  // namespace tessel
