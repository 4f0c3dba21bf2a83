#include "core/player/latency_control.h"

#include <algorithm>
#include <cstdlib>

namespace tessel {
namespace {

constexpr int kLongQueueTargetMs = 400;
constexpr int kOwnFormatTargetMs = 300;
constexpr uint32_t kLongestGapMs = 500;  // a larger step of the stamps is a jump

// The estimate rises fast while the queue runs low and sinks while it is full; the target follows it slowly.
constexpr int kJitterRiseMs = 20, kJitterFallMs = 10, kMostJitterMs = 2000;
constexpr uint32_t kTargetEveryFrames = 30;
constexpr int kTargetToleranceMs = 15, kTargetRiseMs = 10, kTargetFallMs = 5, kLowestFallingTargetMs = 60;

// The lag is mended in steps that nobody sees: a little more than 1 % at 25 pictures a second.
constexpr uint32_t kLagEveryFrames = 10;
constexpr int kLagToleranceMs = 150, kLagStepMs = 5, kHopelessLagMs = 6000;
constexpr float kCatchUpSpeed = 1.1f;

}  // namespace

void LatencyControl::Reset(int target_ms) {
  std::lock_guard lock(mutex_);
  state_ = {};
  state_.target_ms = target_ms;
}

void LatencyControl::SetQueueLength(uint32_t nodes) {
  std::lock_guard lock(mutex_);
  state_.target_ms = nodes == kShortestQueue ? kOff : nodes == kLongQueue ? kLongQueueTargetMs : kUsual;
  state_.queue_length = nodes == kLongQueue ? kLongQueue : kUsualQueue;
}

uint32_t LatencyControl::QueueLength() {
  std::lock_guard lock(mutex_);
  return state_.queue_length;
}

void LatencyControl::OnArrival(uint32_t stamp_ms, uint32_t now_ms) {
  std::lock_guard lock(mutex_);
  if (state_.target_ms < kUsual) return;
  if (!state_.last) {
    state_.first_stamp_ms = stamp_ms;
    state_.last = {stamp_ms, now_ms};
    return;
  }
  const uint32_t stamp_gap = stamp_ms - state_.last->stamp_ms;  // a step back is a huge gap
  const uint32_t arrival_gap = now_ms - state_.last->time_ms;
  state_.valid = stamp_gap < kLongestGapMs;
  if (stamp_gap == 0) return;
  state_.media_time_ms = stamp_ms - state_.first_stamp_ms;
  state_.last = {stamp_ms, now_ms};
  if (state_.valid && stamp_gap > arrival_gap) {
    state_.jitter_ms = std::max(state_.jitter_ms, static_cast<int>(stamp_gap - arrival_gap));
  }
}

void LatencyControl::OnOwnFormatArrival(uint32_t media_time_ms) {
  std::lock_guard lock(mutex_);
  if (state_.target_ms == kOff) return;
  state_.valid = false;
  state_.target_ms = kOwnFormatTargetMs;
  state_.media_time_ms = media_time_ms;
}

int LatencyControl::OnShown(const Shown& shown) {
  std::lock_guard lock(mutex_);
  if (state_.target_ms == kOff) return 0;
  if (state_.valid) FollowJitter(shown);
  if (shown.frame_number % kLagEveryFrames != 0) return 0;

  const int lag = static_cast<int>(state_.media_time_ms - (state_.valid ? shown.second_stamp_ms : shown.stamp_ms));
  if (lag <= 0) return 0;
  if (lag > kHopelessLagMs) {
    const uint32_t nodes = shown.queued + shown.free;
    if (nodes != 0 && shown.free * 5 <= nodes * 2) state_.catching_up = true;  // the decoder keeps up
    return 0;
  }
  const int error = lag - state_.target_ms;
  return std::abs(error) < kLagToleranceMs ? 0 : error > 0 ? kLagStepMs : -kLagStepMs;
}

void LatencyControl::FollowJitter(const Shown& shown) {
  int& jitter = state_.jitter_ms;
  int& target = state_.target_ms;
  const bool low = shown.queued + 3 <= state_.queue_length;
  const bool full = shown.queued + 1 >= state_.queue_length || shown.free <= 1;
  if (low && !state_.catching_up) jitter = std::min(jitter + kJitterRiseMs, kMostJitterMs);
  if (full && jitter >= kJitterFallMs) jitter -= kJitterFallMs;

  if (shown.frame_number % kTargetEveryFrames != 0 || std::abs(target - jitter) < kTargetToleranceMs) return;
  if (target < jitter) {
    target += kTargetRiseMs;
  } else if (target >= kLowestFallingTargetMs) {
    target -= kTargetFallMs;
  }
}

void LatencyControl::OnJump() {
  std::lock_guard lock(mutex_);
  state_.target_ms = std::min(state_.target_ms, kUsual);
}

bool LatencyControl::OnQueueEmpty() {
  std::lock_guard lock(mutex_);
  if (!state_.catching_up) return false;
  state_.catching_up = false;
  state_.target_ms = kUsual;
  return true;
}

int LatencyControl::Target() {
  std::lock_guard lock(mutex_);
  return state_.target_ms;
}

float LatencyControl::CatchUp() {
  std::lock_guard lock(mutex_);
  return state_.catching_up ? kCatchUpSpeed : 1.0f;
}

bool LatencyControl::TimingValid() {
  std::lock_guard lock(mutex_);
  return state_.valid;
}

}  // namespace tessel
