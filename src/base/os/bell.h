// Lets a thread sleep until another one wakes it.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace tessel {

// A loop calls Look before each step and passes the result to Wait after it, so that a ring in between is not lost.
class Bell {
 public:
  uint64_t Look() {
    std::lock_guard lock(mutex_);
    return rings_;
  }
  void Ring() {
    {
      std::lock_guard lock(mutex_);
      ++rings_;
    }
    rung_.notify_all();
  }
  void Wait(uint64_t seen, std::chrono::microseconds longest) {
    std::unique_lock lock(mutex_);
    rung_.wait_for(lock, longest, [&] { return rings_ != seen; });
  }

 private:
  std::mutex mutex_;  // a leaf lock; guards rings_
  std::condition_variable rung_;
  uint64_t rings_ = 0;
};

}  // namespace tessel
