// A periodic timer, which replaces the display's thread in display mode 0. Its period is the interval between pictures
// divided by the speed, or 20 ms in a live view.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>

#include "base/os/timer.h"

namespace tessel {

class DisplayTimer {
 public:
  bool Start(bool live, std::function<void()> tick);
  void Stop();  // waits for the running tick, so it must not be called from one

  // The following functions may be called from any thread, including from a tick.
  void SetBasePeriod(uint32_t period_ms);
  void SetSpeed(int32_t speed);
  uint32_t GetDisplayPeriod();

 private:
  static constexpr uint32_t kDefaultPeriodMs = 40;
  static constexpr uint32_t kLivePeriodMs = 20;

  uint32_t Period() const;

  std::mutex mutex_;  // guards the fields below; only the timer's own lock is taken under it
  std::unique_ptr<SysTimer> timer_;
  bool live_ = false;
  uint32_t base_period_ms_ = kDefaultPeriodMs;
  int32_t speed_ = 1;
};

}  // namespace tessel
