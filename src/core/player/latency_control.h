// Keeps a live view near real time. It compares how far the input has advanced with what is shown, and nudges the
// display's clock or its speed, so that the lag stays at a target that follows the jitter of the arrivals.
#pragma once

#include <cstdint>
#include <mutex>

namespace tessel {

class LatencyControl {
 public:
  static constexpr int kOff = -1;  // pictures are shown as fast as they come

  // As after opening. `display_nodes` is the length of the display queue: 1 switches the control off.
  void Reset(uint32_t display_nodes);
  void Restart();  // after a jump of the stamps

  // Input side: a stamp was seen in bytes that arrive now. Milliseconds; the stamp wraps like the container's.
  void OnArrival(uint32_t stamp_ms, uint32_t now_ms);
  // Own format: the input has advanced this far since the first picture.
  void OnOwnFormatArrival(uint32_t media_time_ms);

  // Display side, after each picture of a live view.
  struct Shown {
    uint32_t frame_number = 0;
    uint32_t stamp_ms = 0;
    uint32_t second_stamp_ms = 0;
    uint32_t queued = 0;
    uint32_t free = 0;
  };
  int OnShown(const Shown& shown);  // milliseconds by which the display's anchor stamp moves
  bool OnQueueEmpty();              // ends a catching up; true when the display must take a new anchor

  int Target();  // milliseconds between the anchor's time and a picture's, or kOff
  void SetTarget(int target_ms);
  bool TimingValid();  // arrivals can be trusted: late pictures need not be dropped
  float CatchUp();     // 1.0, or slightly more while the lag is too long

 private:
  static constexpr uint32_t kNone = 0xFFFFFFFF;

  std::mutex mutex_;  // a leaf
  int target_ms_ = 50;
  float catch_up_ = 1.0f;
  uint32_t display_nodes_ = 6;
  uint32_t jitter_ms_ = 0;
  uint32_t media_time_ms_ = 0;  // how far the input has advanced
  uint32_t first_stamp_ms_ = kNone;
  uint32_t last_stamp_ms_ = kNone;
  uint32_t last_arrival_ms_ = kNone;
  bool valid_ = false;
};

}  // namespace tessel
