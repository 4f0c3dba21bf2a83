// Detects a network that delivers in bursts: nothing for a while, then at once all that the camera has sent meanwhile.
// A network that only stalls now and then, or takes long to deliver a key frame, is not mistaken for one, because its
// other pictures arrive one by one.
#pragma once

#include "core/player/backlog.h"

namespace tessel {

class Bursts {
 public:
  void OnArrival(const Backlog::Arrival& arrival);

  // Returns the longest recent pause between two bursts, or 0 if the network doesn't deliver in bursts.
  int LongestPauseMs() const;

 private:
  Backlog::Arrival first_, newest_;  // the first and the newest arrival since the last pause
  Backlog::Arrival in_time_;         // the first arrival since the last pause that was as punctual as the newest one
  int longest_pause_ms_ = 0;
  int in_a_row_ = 0;  // how many bursts have followed each other
};

}  // namespace tessel
