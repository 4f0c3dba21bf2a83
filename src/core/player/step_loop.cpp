#include "core/player/step_loop.h"

#include <exception>
#include <utility>

#include "base/os/port_lock.h"
#include "base/os/thread.h"

namespace tessel {

bool StepLoop::Start(const char* name, std::function<Ms()> step) {
  step_ = std::move(step);  // capturing it in the lambda below would allocate memory, and could throw
  run_ = true;
  thread_ = SYS_CreateThread(name, [this] {
    const struct Ends {
      std::atomic<bool>& run;
      ~Ends() { run = false; }
    } ends{run_};
    for (uint64_t seen = bell_.Look(); run_; seen = bell_.Look()) {
      Ms wait(10);  // used if the step throws: by then, memory may be available again
      try {
        wait = step_();
      } catch (const std::exception&) {
      }
      if (wait > Ms::zero()) bell_.Wait(seen, std::chrono::ceil<std::chrono::microseconds>(wait));
    }
  });
  return thread_.joinable();
}

void StepLoop::Stop() {
  if (!thread_.joinable()) return;
  run_ = false;
  bell_.Ring();
  PortLock::Waits lends;
  thread_.join();
}

}  // namespace tessel
