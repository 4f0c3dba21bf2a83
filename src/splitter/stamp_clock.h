// Turns a container's stamps into milliseconds that never jump back. 32 bits last 13 hours at 90 kHz and 26 at 45;
// players run for weeks.
#pragma once

#include <cstdint>

namespace tessel {

class StampClock {
 public:
  explicit StampClock(uint32_t ticks_per_ms) : ticks_per_ms_(ticks_per_ms), ticks_(uint64_t{ticks_per_ms} << 32) {}

  uint32_t ToMs(uint32_t stamp) {
    const int64_t nearby = int64_t{60000} * ticks_per_ms_;
    const int32_t step = static_cast<int32_t>(stamp - static_cast<uint32_t>(ticks_));
    if (step > -nearby && step < nearby) {
      ticks_ += static_cast<int64_t>(step);
    } else {
      ticks_ = (ticks_ >> 32 << 32) + stamp;  // a seek or another recording
    }
    return static_cast<uint32_t>(ticks_ / ticks_per_ms_);
  }

 private:
  uint32_t ticks_per_ms_;
  uint64_t ticks_;  // begins where milliseconds are 0 in 32 bits, so that stamps before a first 0 wrap as they should
};

}  // namespace tessel
