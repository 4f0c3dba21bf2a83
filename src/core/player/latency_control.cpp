#include "core/player/latency_control.h"

#include <algorithm>
#include <cstdlib>

namespace tessel {
namespace {

constexpr int kDefaultTargetMs = 50;
constexpr uint32_t kLongestGapMs = 500;  // a larger step of the stamps is a jump
constexpr uint32_t kMostJitterMs = 2000;
constexpr int kLongLagMs = 6000;
constexpr float kCatchUpSpeed = 1.1f;

}  // namespace

void LatencyControl::Reset(uint32_t display_nodes) {
  std::lock_guard lock(mutex_);
  target_ms_ = display_nodes == 1 ? kOff : display_nodes == 15 ? 400 : kDefaultTargetMs;
  display_nodes_ = display_nodes == 15 ? 15 : 6;
  catch_up_ = 1.0f;
  jitter_ms_ = media_time_ms_ = 0;
  first_stamp_ms_ = last_stamp_ms_ = last_arrival_ms_ = kNone;
  valid_ = false;
}

void LatencyControl::Restart() {
  std::lock_guard lock(mutex_);
  if (target_ms_ != kOff) target_ms_ = kDefaultTargetMs;
}

void LatencyControl::OnArrival(uint32_t stamp_ms, uint32_t now_ms) {
  std::lock_guard lock(mutex_);
  if (target_ms_ < kDefaultTargetMs) return;
  if (first_stamp_ms_ == kNone) first_stamp_ms_ = last_stamp_ms_ = stamp_ms;
  if (last_arrival_ms_ == kNone) {
    last_arrival_ms_ = now_ms;
    return;
  }
  if (stamp_ms == last_stamp_ms_) {
    valid_ = true;
    return;
  }
  const uint32_t stamp_gap = stamp_ms - last_stamp_ms_;  // a step back is a huge gap
  const uint32_t arrival_gap = now_ms - last_arrival_ms_;
  media_time_ms_ = stamp_ms - first_stamp_ms_;
  last_stamp_ms_ = stamp_ms;
  last_arrival_ms_ = now_ms;
  valid_ = stamp_gap < kLongestGapMs;
  if (valid_ && stamp_gap > arrival_gap) jitter_ms_ = std::max(jitter_ms_, stamp_gap - arrival_gap);
}

void LatencyControl::OnOwnFormatArrival(uint32_t media_time_ms) {
  std::lock_guard lock(mutex_);
  if (target_ms_ == kOff) return;
  valid_ = false;
  target_ms_ = 300;
  media_time_ms_ = media_time_ms;
}

int LatencyControl::OnShown(const Shown& shown) {
  std::lock_guard lock(mutex_);
  if (target_ms_ == kOff) return 0;
  if (valid_) {
    if (shown.queued + 3 <= display_nodes_ && catch_up_ == 1.0f) jitter_ms_ = std::min(jitter_ms_ + 20, kMostJitterMs);
    if ((shown.queued + 1 >= display_nodes_ || shown.free <= 1) && jitter_ms_ >= 10) jitter_ms_ -= 10;
    const int jitter = static_cast<int>(jitter_ms_);
    if (shown.frame_number % 30 == 0 && std::abs(target_ms_ - jitter) >= 15) {
      if (target_ms_ > jitter && target_ms_ >= 60) {
        target_ms_ -= 5;
      } else if (target_ms_ < jitter) {
        target_ms_ += 10;
      }
    }
  }
  if (shown.frame_number % 10 != 0) return 0;

  const int lag = static_cast<int>(media_time_ms_ - (valid_ ? shown.second_stamp_ms : shown.stamp_ms));
  if (lag <= 0) return 0;
  if (lag > kLongLagMs) {
    const uint32_t nodes = shown.queued + shown.free;
    if (nodes != 0 && shown.free * 10 <= nodes * 4) catch_up_ = kCatchUpSpeed;
    return 0;
  }
  const int error = lag - target_ms_;
  return std::abs(error) < 150 ? 0 : error > 0 ? 5 : -5;
}

bool LatencyControl::OnQueueEmpty() {
  std::lock_guard lock(mutex_);
  if (catch_up_ == 1.0f) return false;
  catch_up_ = 1.0f;
  target_ms_ = kDefaultTargetMs;
  return true;
}

int LatencyControl::Target() {
  std::lock_guard lock(mutex_);
  return target_ms_;
}

void LatencyControl::SetTarget(int target_ms) {
  std::lock_guard lock(mutex_);
  target_ms_ = target_ms;
}

bool LatencyControl::TimingValid() {
  std::lock_guard lock(mutex_);
  return valid_;
}

float LatencyControl::CatchUp() {
  std::lock_guard lock(mutex_);
  return catch_up_;
}

}  // namespace tessel
