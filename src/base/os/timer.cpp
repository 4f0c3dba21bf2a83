#include "base/os/timer.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <new>
#include <thread>
#include <utility>

#include "base/os/thread.h"

namespace tessel {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

class ThreadTimer : public SysTimer {
 public:
  ThreadTimer(uint32_t period_ms, std::function<void()> callback)
      : callback_(std::move(callback)), period_(std::max(period_ms, 1u)) {}
  ~ThreadTimer() override {
    {
      std::lock_guard lock(mutex_);
      stop_ = true;
    }
    changed_.notify_one();
    if (thread_.joinable()) thread_.join();
  }

  bool Start() {
    thread_ = SYS_CreateThread("timer", [this] { Run(); });
    return thread_.joinable();
  }

  void SetPeriod(uint32_t period_ms) override {
    {
      std::lock_guard lock(mutex_);
      period_ = milliseconds(std::max(period_ms, 1u));
    }
    changed_.notify_one();
  }

 private:
  void Run() {
    std::unique_lock lock(mutex_);
    auto last = steady_clock::now();
    while (!stop_) {
      const auto due = last + period_;
      const auto now = steady_clock::now();
      if (now < due) {
        changed_.wait_until(lock, due);
        continue;  // a new period counts from the last tick
      }
      last = now < due + period_ ? due : now;  // missed ticks would come in a burst
      lock.unlock();
      callback_();
      lock.lock();
    }
  }

  const std::function<void()> callback_;
  std::mutex mutex_;  // guards period_ and stop_; free while the callback runs
  std::condition_variable changed_;
  milliseconds period_;
  bool stop_ = false;
  std::thread thread_;
};

}  // namespace

std::unique_ptr<SysTimer> SYS_CreateTimer(uint32_t period_ms, std::function<void()> callback) {
  if (!callback) return nullptr;
  std::unique_ptr<ThreadTimer> timer(new (std::nothrow) ThreadTimer(period_ms, std::move(callback)));
  if (!timer || !timer->Start()) return nullptr;
  return timer;
}

}  // namespace tessel
