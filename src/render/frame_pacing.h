// Timer mode: whether the next picture is due at this tick.
#pragma once

#include <atomic>
#include <cstdint>

namespace tessel {

class FramePacing {
 public:
  struct Frame {
    uint32_t number = 0;
    uint32_t stamp_ms = 0;
    bool computed = false;  // Motion flow has computed it. It has the number of the picture after it.
  };
  enum Due : int { kLate = -1, kNotYet = 0, kNow = 1 };

  // Any thread may call this. All else belongs to the display's turn.
  void SetRestart(bool restart) { restart_ = restart; }
  void OnShown(const Frame& frame) { last_ = frame; }

  // `ticks` counts the timer's periods and starts anew with each jump of the stream. Speeds are 1, 2, 4 and so on, -2,
  // -4 and so on for the inverse.
  Due CheckFrameDue(const Frame& next, bool reverse, uint32_t* ticks, uint32_t period_ms, int32_t speed);

 private:
  std::atomic<bool> restart_{true};
  Frame last_;                  // The picture that was shown last.
  uint32_t base_stamp_ms_ = 0;  // The stamp of the picture that was on the screen when the ticks began.
};

}  // namespace tessel
