// Tells when a live view has fallen behind its camera. Pictures are shown at the pace at which they come, so whatever
// held the view up once would leave it behind for good.
#pragma once

#include <cstdint>
#include <optional>

namespace tessel {

class Backlog {
 public:
  struct Arrival {
    uint32_t stamp_ms = 0;  // the container's own, like all stamps here
    uint32_t time_ms = 0;
  };

  void OnArrival(const Arrival& arrival, int most_ms);  // so much may wait
  void OnRefused() { refused_ = true; }                 // input, for want of room

  // What the display sees: the picture on the screen, and how much waits after it. Nothing when more may wait than the
  // queue holds.
  void OnLook(uint32_t shown_stamp_ms, std::optional<int> queued_ms);

  bool IsBehind() const { return behind_; }

 private:
  int WaitsMs() const;
  bool IsAhead(const Arrival& arrival, int waits_ms);

  std::optional<Arrival> newest_;
  uint32_t shown_stamp_ms_ = 0;  // the first arrival's before there is a picture
  std::optional<int> queued_ms_;
  uint32_t in_time_ms_ = 0;  // when an arrival last found no more waiting than there may be, or was ahead itself
  bool behind_ = false;

  // Input that runs ahead of the clock: a recording, or the stored video with which some streams begin.
  Arrival start_;            // it is measured from here: the first arrival, or a later one that found the view on time
  int ahead_ms_ = 0;         // the most since then
  bool refused_ = false;     // since the last arrival
  uint32_t refused_ms_ = 0;  // the last arrival before which that was so
  bool recording_ = false;   // it fills the buffer
};

}  // namespace tessel
