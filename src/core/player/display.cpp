// The display loop: decides when the head of each queue is shown or played.
#include <algorithm>
#include <cmath>

#include "core/player/control.h"

namespace tessel {
namespace {

constexpr double kToleranceMs = 1;        // earlier than this a picture is not shown
constexpr double kLateMs = 15;            // later than this others may be dropped
constexpr int64_t kLongestGapMs = 17000;  // a larger step of the stamps is a jump
constexpr int64_t kLongestStayMs = 1000;
constexpr uint32_t kBlackAfterMs = 5000;
constexpr double kSoundLeadMs = 40;
constexpr double kRefreshMs = 40;  // while paused: for drawing callbacks and windows that were covered

bool IsSpeed(int32_t speed) {
  for (const int32_t known : {1, 2, 4, 8, 16, -2, -4, -8, -16}) {
    if (speed == known) return true;
  }
  return false;
}

}  // namespace

float CPlayer::SpeedFactor() const {
  const int32_t speed = speed_;
  return speed > 0 ? static_cast<float>(speed) : -1.0f / static_cast<float>(speed);
}

ResultCode CPlayer::SetPlaySpeed(int32_t speed) {
  if (IsIdle()) return TQ_ERR_ORDER;
  if (!IsSpeed(speed)) return TQ_ERR_PARAM;
  if (speed_.exchange(speed) != speed) resync_ = true;
  decoder_.Call(kPinVideo, TQ_OK, &IDecoder::SetPlaySpeed, speed);
  const PlayState state = state_;
  if (state != kPlaying && state != kReverse) state_ = resume_state_ == kReverse ? kReverse : kPlaying;
  display_active_ = true;
  SilenceForNow(speed != 1 || state_ == kReverse);
  renderer_.Call(kPinVideo, TQ_OK, &IRenderer::RestartPacing, 1u);
  SetTimerPeriod();
  link_.bell.Ring();
  return TQ_OK;
}

ResultCode CPlayer::SyncToAudio(bool on) {
  sync_to_audio_ = on;
  return renderer_.SetSyncGroup(on);
}

ResultCode CPlayer::RefreshPlay(uint32_t region) {
  if (IsIdle()) return TQ_ERR_ORDER;
  const Control control(*this, Control::kDisplay);
  return control ? renderer_.Call(kPinVideo, TQ_ERR_NO_OBJECT, &IRenderer::RefreshPlay, region) : TQ_ERR_ORDER;
}

void CPlayer::DisplayLoop() {
  while (state_ != kStopped) {
    const uint64_t seen = link_.bell.Look();
    Ms wait(1);
    if (const Turn::Step step(display_turn_); step) wait = DisplayStep();
    if (wait > Ms::zero()) link_.bell.Wait(seen, std::chrono::duration_cast<std::chrono::microseconds>(wait));
  }
}

// One look at both queues; answers how long nothing will be due.
CPlayer::Ms CPlayer::DisplayStep() {
  if (!display_active_) {
    if (state_ == kPaused) renderer_.Call(kPinVideo, TQ_OK, &IRenderer::RefreshPlay, 0u);
    return Ms(kRefreshMs);
  }
  uint32_t stamp_ms = 0;
  if (renderer_.Call(kPinVideo, TQ_ERR_NO_ROOM, &IRenderer::GetNextFrameStamp, &stamp_ms) == TQ_OK) {
    pacing_.since_head.Restart();
    pacing_.black = false;
    const Ms picture = DisplayPicture(stamp_ms);
    return std::min(picture, PlaySound());
  }
  if (!pacing_.black && pacing_.since_head.ElapsedMs() > kBlackAfterMs) {
    renderer_.Call(kPinVideo, TQ_OK, &IRenderer::ShowBlackFrame, 0u);
    pacing_.black = true;
  }
  if (stream_mode_ == 0 && latency_.OnQueueEmpty()) resync_ = true;
  return PlaySoundAlone();
}

CPlayer::Ms CPlayer::DisplayPicture(uint32_t stamp_ms) {
  if (latency_.Target() == LatencyControl::kOff) {
    ShowNext();
    return Ms::zero();
  }
  const bool reverse = state_ == kReverse;
  const int64_t sign = reverse ? -1 : 1;
  const int64_t gap = sign * static_cast<int32_t>(stamp_ms - pacing_.last_stamp_ms);
  const int64_t elapsed = sign * static_cast<int32_t>(stamp_ms - pacing_.anchor_stamp_ms);
  if (!resync_ && (gap > kLongestGapMs || gap < 0 || elapsed < 0)) {
    latency_.Restart();
    resync_ = true;
  }
  if (resync_.exchange(false)) {
    if (IsFile()) latency_.SetTarget(0);
    // The picture on the screen stays for its time; without one before it this one comes at once.
    if (!pacing_.shown || gap <= 0 || gap > kLongestStayMs) pacing_.last_stamp_ms = stamp_ms;
    pacing_.anchor_stamp_ms = pacing_.last_stamp_ms;
    pacing_.clock.Restart();
    return Ms::zero();
  }

  // A picture decoded at another speed than the last one starts a new clock.
  float frame_speed = 1.0f;
  renderer_.Call(kPinVideo, TQ_OK, &IRenderer::GetNextFrameRate, &frame_speed);
  if (frame_speed != pacing_.frame_speed) {
    pacing_.frame_speed = frame_speed;
    resync_ = true;
  }
  const double speed = (frame_speed > 1.0f ? frame_speed : SpeedFactor()) * latency_.CatchUp();
  const double early = static_cast<double>(elapsed + latency_.Target()) / speed - pacing_.clock.ElapsedMs();
  if (early > kToleranceMs) return Ms(std::min(early, 100.0));

  if (early <= -kLateMs) {
    uint32_t queued = 0, free = 0;
    renderer_.Call(kPinVideo, TQ_OK, &IRenderer::GetQueueCounts, &queued, &free);
    const bool may_drop = stream_mode_ == 0 ? !latency_.TimingValid() && Format() != kFormatOwn : speed >= 2.0;
    if (may_drop && queued > 1 && decode_engine_ == 0) {
      if (const std::shared_ptr<IRenderer> renderer = renderer_.Get(kPinVideo)) renderer->PopFrame();
      link_.bell.Ring();
    }
  }
  ShowNext();
  return Ms::zero();
}

ResultCode CPlayer::ShowNext() {
  pacing_.shown =
      renderer_.Call(kPinVideo, TQ_ERR_NO_OBJECT, &IRenderer::GetNextFrameStamp, &pacing_.last_stamp_ms) == TQ_OK;
  const ResultCode result = renderer_.Call(kPinVideo, TQ_ERR_NO_OBJECT, &IRenderer::DisplayFrame, 0u);
  link_.bell.Ring();  // there is room again
  if (stream_mode_ != 0 || latency_.Target() == LatencyControl::kOff) return result;

  _TQ_FRAME_INFO_ info;
  renderer_.Call(kPinVideo, TQ_OK, &IRenderer::GetCurrentFrameInfo, &info);
  if (info.frame_interval_ms > 100) return result;
  LatencyControl::Shown shown{info.frame_number, info.stamp_ms, info.second_stamp_ms};
  renderer_.Call(kPinVideo, TQ_OK, &IRenderer::GetQueueCounts, &shown.queued, &shown.free);
  pacing_.anchor_stamp_ms += static_cast<uint32_t>(latency_.OnShown(shown));
  return result;
}

// Sound by the pictures' clock: each block a little before its time, so that the device never runs dry.
CPlayer::Ms CPlayer::PlaySound() {
  const std::shared_ptr<IRenderer> sound = SoundOn() && sync_to_audio_ ? renderer_.Get(kPinAudio) : nullptr;
  if (!sound) return Ms(100);
  for (;;) {
    uint32_t stamp_ms = 0;
    if (sound->GetNextFrameStamp(&stamp_ms) != TQ_OK) return Ms(100);  // a new block rings
    if (state_ == kReverse) {
      sound->PopFrame();
      continue;
    }
    const int64_t elapsed = static_cast<int32_t>(stamp_ms - pacing_.anchor_stamp_ms);
    const double early = static_cast<double>(elapsed + std::max(0, latency_.Target())) / SpeedFactor() - kSoundLeadMs -
                         pacing_.clock.ElapsedMs();
    if (early > kToleranceMs) return Ms(std::min(early, 100.0));
    if (sound->DisplayFrame(0) != TQ_OK) return Ms(5);  // the device is full
    link_.bell.Ring();
  }
}

// Sound while no picture waits. Without a clock only the device paces it: where there are no pictures at all, and
// where a full sound queue keeps the pump from reading the next one.
CPlayer::Ms CPlayer::PlaySoundAlone() {
  const std::shared_ptr<IRenderer> sound = SoundOn() ? renderer_.Get(kPinAudio) : nullptr;
  if (!sound) return Ms(100);
  const bool no_pictures = !decoder_.Get(kPinVideo) || decode_type_ == 1 || decode_type_ == 3;
  if (!no_pictures && !sound_held_) return resync_ ? Ms(100) : PlaySound();
  if (sound->DisplayFrame(0) != TQ_OK) return Ms(5);
  link_.bell.Ring();
  return Ms::zero();
}

// Timer mode: the period follows the speed; pictures that the stream's own clock paces keep theirs.
void CPlayer::SetTimerPeriod() {
  SysTimer* const timer = running_timer_;
  if (!timer || stream_mode_ == 0) return;
  timer->SetPeriod(std::max(1u, static_cast<uint32_t>(static_cast<float>(base_period_ms_) / SpeedFactor())));
}

void CPlayer::DisplayTick() {
  const Turn::Step step(display_turn_);
  if (!step || state_ == kStopped) return;
  if (!display_active_) {
    if (state_ == kPaused) renderer_.Call(kPinVideo, TQ_OK, &IRenderer::RefreshPlay, 0u);
    return;
  }
  PlaySoundAlone();
  const std::shared_ptr<IRenderer> video = renderer_.Get(kPinVideo);
  if (!video || !video->HasFrame()) return;
  if (timer_type_ == 1 || stream_mode_ == 0) {
    ShowNext();
    return;
  }
  ++pacing_.ticks;
  for (int shown = 0; shown < 5; ++shown) {
    const int due = video->CheckFrameDue(&pacing_.ticks, base_period_ms_, speed_);
    if (due == 0) return;
    ShowNext();
    if (due > 0) return;  // else it is late: the next one may be due as well
  }
}

}  // namespace tessel
