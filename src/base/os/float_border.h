// Keeps the application's floating-point exceptions out of the player. Pascal programs have them on, and would end at
// the first number of damaged data that is none.
#pragma once

#include <fenv.h>

#include <optional>

namespace tessel {

// Stands around each call of the player, and around each function of the application that the player calls. A thread
// has a floating-point mode on either side, and finds it there again: the run-time library of Pascal sets it in the
// first callback on a thread. Threads of the player take over the mode of the call that starts them.
class FloatBorder {
 public:
  FloatBorder() { Cross(); }
  ~FloatBorder() { Cross(); }
  FloatBorder(const FloatBorder&) = delete;
  FloatBorder& operator=(const FloatBorder&) = delete;

 private:
  static void Cross() {
    femode_t here;
    fegetmode(&here);
    fesetmode(beyond_ ? &*beyond_ : FE_DFL_MODE);
    beyond_ = here;
  }

  static inline constinit thread_local std::optional<femode_t> beyond_;
};

}  // namespace tessel
