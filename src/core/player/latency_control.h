// Keeps a live view near real time. It compares how far the input has advanced with what is shown, and nudges the
// display's clock or its speed, so that the lag stays at a target that follows the jitter of the arrivals.
#pragma once

#include <cstdint>
#include <mutex>
#include <optional>

namespace tessel {

class LatencyControl {
 public:
  // Targets: milliseconds that every picture is shown behind its time.
  static constexpr int kOff = -1;  // none: pictures are shown as fast as they come
  static constexpr int kOfFiles = 0;
  static constexpr int kUsual = 50;

  // Lengths of the display queue. The shortest switches the control off.
  static constexpr uint32_t kShortestQueue = 1, kUsualQueue = 6, kLongQueue = 15;

  void Reset(int target_ms);  // for another input: forgets all arrivals
  void SetQueueLength(uint32_t nodes);
  uint32_t QueueLength();

  // Input side: a stamp was seen in bytes that arrive now.
  void OnArrival(uint32_t stamp_ms, uint32_t now_ms);
  // Own format: the input has advanced this far since the first picture.
  void OnOwnFormatArrival(uint32_t media_time_ms);

  // Display side.
  struct Shown {
    uint32_t frame_number = 0;
    uint32_t stamp_ms = 0;
    uint32_t second_stamp_ms = 0;
    uint32_t queued = 0;  // nodes of the display queue
    uint32_t free = 0;
  };
  int OnShown(const Shown& shown);  // milliseconds by which the pictures to come are brought forward
  void OnJump();                    // of the stamps
  bool OnQueueEmpty();              // ends a catching up; true when the display must take a new anchor

  int Target();
  float CatchUp();     // a speed: 1.0, or slightly more while the lag is far too long
  bool TimingValid();  // arrivals can be trusted: late pictures need not be dropped

 private:
  struct Arrival {
    uint32_t stamp_ms;
    uint32_t time_ms;
  };
  struct State {
    int target_ms = kUsual;
    bool catching_up = false;
    uint32_t queue_length = kUsualQueue;
    int jitter_ms = 0;
    uint32_t media_time_ms = 0;  // how far the input has advanced
    uint32_t first_stamp_ms = 0;
    std::optional<Arrival> last;
    bool valid = false;
  };

  void FollowJitter(const Shown& shown);

  std::mutex mutex_;  // a leaf; guards state_
  State state_;
};

}  // namespace tessel
