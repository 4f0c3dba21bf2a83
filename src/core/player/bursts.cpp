#include "core/player/bursts.h"

#include <algorithm>

namespace tessel {
namespace {

constexpr int kLeastPauseMs = 200;     // a shorter one is jitter
constexpr int kLongestPauseMs = 2500;  // a longer one is an outage
constexpr int kForgottenMs = 10;       // by how much the longest pause becomes shorter with each burst

// A burst has at least five pictures. They arrive faster than they were taken, so at most the last eighth is in time.
constexpr int kLeastIntervals = 4, kLeastLateShare = 8;
constexpr int kJitterMs = 10;    // a picture is in time if later ones are no faster than that
constexpr int kLeastInARow = 4;  // how many bursts it takes until the network is said to deliver in bursts
constexpr int kSteadyMs = 500;   // if pictures arrive in time for longer, it no longer does

}  // namespace

void Bursts::OnArrival(const Backlog::Arrival& arrival) {
  const auto pause_ms = static_cast<int>(arrival.time_ms - newest_.time_ms);
  const auto interval_ms = static_cast<int>(arrival.stamp_ms - newest_.stamp_ms);
  const auto length_ms = static_cast<int>(newest_.stamp_ms - first_.stamp_ms);
  const auto in_time_ms = static_cast<int>(newest_.stamp_ms - in_time_.stamp_ms);
  newest_ = arrival;
  if (pause_ms < kLeastPauseMs) {
    const uint32_t stamp_gap = arrival.stamp_ms - in_time_.stamp_ms, arrival_gap = arrival.time_ms - in_time_.time_ms;
    if (static_cast<int>(stamp_gap - arrival_gap) > kJitterMs) in_time_ = arrival;
    if (in_time_ms > kSteadyMs) in_a_row_ = 0;
    return;
  }
  first_ = in_time_ = arrival;
  if (length_ms < kLeastIntervals * interval_ms || in_time_ms > length_ms / kLeastLateShare) {
    in_a_row_ = longest_pause_ms_ = 0;
    return;
  }
  ++in_a_row_;
  if (pause_ms <= kLongestPauseMs) longest_pause_ms_ = std::max(pause_ms, longest_pause_ms_ - kForgottenMs);
}

int Bursts::LongestPauseMs() const { return in_a_row_ >= kLeastInARow ? longest_pause_ms_ : 0; }

}  // namespace tessel
