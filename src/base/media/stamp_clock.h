// Turns a container's stamps into milliseconds that run on when the stamps wrap. 32 bits last 13 hours at 90 kHz and 26
// at 45; players run for weeks.
#pragma once

#include <cstdint>

namespace tessel {

class StampClock {
 public:
  explicit StampClock(uint32_t ticks_per_ms) : ticks_per_ms_(ticks_per_ms), ticks_(uint64_t{ticks_per_ms} << 32) {}

  uint32_t ToMs(uint32_t stamp) {
    ticks_ = TicksOf(stamp);
    return MsOf(ticks_);
  }
  // For a stamp that must not move the clock.
  uint32_t PeekMs(uint32_t stamp) const { return MsOf(TicksOf(stamp)); }
  // The next stamp will be near this time, on whichever side of a wrap that is.
  void Expect(uint32_t ms) { ticks_ += int64_t{static_cast<int32_t>(ms - MsOf(ticks_))} * ticks_per_ms_; }

 private:
  static constexpr int64_t kLongestStepMs = 60000;

  // A longer step is a seek, another recording or damage: it doesn't count as a wrap.
  uint64_t TicksOf(uint32_t stamp) const {
    const int64_t step = static_cast<int32_t>(stamp - static_cast<uint32_t>(ticks_));
    const int64_t longest = kLongestStepMs * ticks_per_ms_;
    return step > -longest && step < longest ? ticks_ + step : (ticks_ >> 32 << 32) + stamp;
  }
  uint32_t MsOf(uint64_t ticks) const { return static_cast<uint32_t>(ticks / ticks_per_ms_); }

  uint32_t ticks_per_ms_;
  uint64_t ticks_;  // begins where milliseconds are 0 in 32 bits, so that stamps before a first 0 wrap as they should
};

}  // namespace tessel
