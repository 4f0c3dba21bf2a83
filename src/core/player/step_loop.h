// A thread that runs one step after another. In between, it sleeps for the time that the step has returned, or until
// its bell rings.
#pragma once

#include <atomic>
#include <functional>
#include <thread>

#include "base/os/bell.h"
#include "core/player/play_status.h"

namespace tessel {

// How long a loop sleeps if every event that it waits for rings its bell. There is a limit so that a missed ring only
// causes a short delay.
inline constexpr Ms kUntilRung{100};

class StepLoop {
 public:
  explicit StepLoop(Bell& bell) : bell_(bell) {}

  // Returns false if the thread could not be created. If a step throws, the loop continues with the next one.
  bool Start(const char* name, std::function<Ms()> step);
  // Ends the thread and waits for it, so it must not be called from that thread.
  void Stop();
  bool IsRunning() const { return run_; }  // also false if a callback has ended the thread with pthread_exit

 private:
  Bell& bell_;
  std::function<Ms()> step_;
  std::atomic<bool> run_{false};
  std::thread thread_;
};

}  // namespace tessel
