#include "core/player/bursts.h"

#include <algorithm>

namespace tessel {
namespace {

constexpr int kLeastPauseMs = 200;     // a shorter one is jitter
constexpr int kLongestPauseMs = 2500;  // a longer one is an outage
constexpr int kForgottenMs = 10;       // by how much the longest pause becomes shorter with each burst

// A burst has at least five pictures, which arrive faster than they were taken. So nearly all of them are more
// delayed than the last one.
constexpr int kLeastIntervals = 4;
constexpr double kMaxInTime = 1.0 / 8;  // the share of a burst that may be as punctual as its last picture
constexpr int kJitterMs = 10;           // a smaller difference in punctuality is ignored

constexpr int kLeastInARow = 4;  // how many bursts must follow each other before LongestPauseMs reports them
constexpr int kSteadyMs = 500;   // if pictures arrive in time for longer than this, the bursts are over

}  // namespace

void Bursts::OnArrival(const Backlog::Arrival& arrival) {
  const auto pause_ms = static_cast<int>(arrival.time_ms - newest_.time_ms);
  const auto interval_ms = static_cast<int>(arrival.stamp_ms - newest_.stamp_ms);
  const auto length_ms = static_cast<int>(newest_.stamp_ms - first_.stamp_ms);
  const auto in_time_ms = static_cast<int>(newest_.stamp_ms - in_time_.stamp_ms);
  newest_ = arrival;
  if (pause_ms < kLeastPauseMs) {
    const uint32_t stamp_gap = arrival.stamp_ms - in_time_.stamp_ms, arrival_gap = arrival.time_ms - in_time_.time_ms;
    if (static_cast<int>(stamp_gap - arrival_gap) > kJitterMs) in_time_ = arrival;  // all before it were late
    if (in_time_ms > kSteadyMs) in_a_row_ = 0;
    return;
  }
  first_ = in_time_ = arrival;
  if (length_ms / kLeastIntervals < interval_ms || in_time_ms > kMaxInTime * length_ms) {
    in_a_row_ = longest_pause_ms_ = 0;
    return;
  }
  ++in_a_row_;
  if (pause_ms <= kLongestPauseMs) longest_pause_ms_ = std::max(pause_ms, longest_pause_ms_ - kForgottenMs);
}

int Bursts::LongestPauseMs() const { return in_a_row_ >= kLeastInARow ? longest_pause_ms_ : 0; }

}  // namespace tessel
