// Periodic timers and a stopwatch.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <thread>

#include "base/os/bell.h"

namespace tessel {

// Calls a function every `period_ms`, on a thread of its own. Once the destructor has returned, no call is running.
// Missed ticks are skipped. The function may call SetPeriod, but must not destroy the timer.
class SysTimer {
 public:
  SysTimer(uint32_t period_ms, std::function<void()> callback);
  ~SysTimer();
  SysTimer(const SysTimer&) = delete;
  SysTimer& operator=(const SysTimer&) = delete;

  bool IsRunning() const { return thread_.joinable(); }  // false if no thread could be started
  void SetPeriod(uint32_t period_ms);                    // 0 is treated as 1

 private:
  void Run();

  const std::function<void()> callback_;
  std::atomic<uint32_t> period_ms_;
  std::atomic<bool> stop_{false};
  Bell changed_;
  std::thread thread_;
};
std::unique_ptr<SysTimer> SYS_CreateTimer(uint32_t period_ms, std::function<void()> callback);  // null on failure

class SysClock {
 public:
  void Restart() { start_ = std::chrono::steady_clock::now(); }
  uint32_t ElapsedMs() const {
    return static_cast<uint32_t>(
        std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start_).count());
  }

 private:
  std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

}  // namespace tessel
