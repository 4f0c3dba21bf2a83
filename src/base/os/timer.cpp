#include "base/os/timer.h"

#include <algorithm>
#include <new>
#include <utility>

#include "base/os/thread.h"

namespace tessel {

SysTimer::SysTimer(uint32_t period_ms, std::function<void()> callback)
    : callback_(std::move(callback)),
      period_ms_(std::max(period_ms, 1u)),
      thread_(SYS_CreateThread("timer", [this] { Run(); })) {}

SysTimer::~SysTimer() {
  stop_ = true;
  changed_.Ring();
  if (thread_.joinable()) thread_.join();
}

void SysTimer::SetPeriod(uint32_t period_ms) {
  period_ms_ = std::max(period_ms, 1u);
  changed_.Ring();
}

void SysTimer::Run() {
  using std::chrono::steady_clock;
  auto last = steady_clock::now();
  for (uint64_t seen = changed_.Look(); !stop_; seen = changed_.Look()) {
    const std::chrono::milliseconds period(period_ms_);
    const auto due = last + period, now = steady_clock::now();
    if (now < due) {  // SetPeriod may end this wait early; the new period counts from the last tick
      changed_.Wait(seen, std::chrono::ceil<std::chrono::microseconds>(due - now));
    } else {
      last = now < due + period ? due : now;  // skips missed ticks instead of catching up in a burst
      callback_();
    }
  }
}

std::unique_ptr<SysTimer> SYS_CreateTimer(uint32_t period_ms, std::function<void()> callback) {
  if (!callback) return nullptr;
  std::unique_ptr<SysTimer> timer(new (std::nothrow) SysTimer(period_ms, std::move(callback)));
  return timer && timer->IsRunning() ? std::move(timer) : nullptr;
}

}  // namespace tessel
