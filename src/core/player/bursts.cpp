#include "core/player/bursts.h"

#include <algorithm>

namespace tessel {
namespace {

constexpr int kLeastPauseMs = 200;     // a shorter one is jitter
constexpr int kLongestPauseMs = 2500;  // a longer one is an outage
constexpr int kForgottenMs = 10;       // by how much the longest pause becomes shorter with each burst

// A burst has at least four pictures, and arrives more than three times as fast as it was taken.
constexpr int kLeastIntervals = 3, kLeastPace = 3;
constexpr int kLeastInARow = 4;
constexpr int kLongestBurstMs = 800;  // if pictures arrive for longer without a pause, the network is steady again

}  // namespace

void Bursts::OnArrival(const Backlog::Arrival& arrival) {
  const auto pause_ms = static_cast<int>(arrival.time_ms - newest_.time_ms);
  const auto interval_ms = static_cast<int>(arrival.stamp_ms - newest_.stamp_ms);
  const auto length_ms = static_cast<int>(newest_.stamp_ms - first_.stamp_ms);
  const auto took_ms = static_cast<int>(newest_.time_ms - first_.time_ms);
  newest_ = arrival;
  if (pause_ms < kLeastPauseMs) {
    if (took_ms > kLongestBurstMs) in_a_row_ = 0;
    return;
  }
  first_ = arrival;
  if (length_ms < kLeastIntervals * interval_ms || length_ms <= kLeastPace * took_ms) {
    in_a_row_ = longest_pause_ms_ = 0;
    return;
  }
  ++in_a_row_;
  if (pause_ms <= kLongestPauseMs) longest_pause_ms_ = std::max(pause_ms, longest_pause_ms_ - kForgottenMs);
}

int Bursts::LongestPauseMs() const { return in_a_row_ >= kLeastInARow ? longest_pause_ms_ : 0; }

}  // namespace tessel
