// Play, pause, stop, and the pump: the loop that moves units from the source to the renderers' queues.
#include "core/os/thread.h"
#include "core/player/control.h"

namespace tessel {

using std::chrono::duration_cast;
using std::chrono::microseconds;

ResultCode CPlayer::Play() {
  if (!is_file_ && !stream_known_) return TQ_OK;  // starts by itself once the bytes tell their format
  switch (state_.load()) {
    case kClosed:
      return TQ_ERR_NO_OBJECT;
    case kOpened:
    case kStopped: {
      const PlayState old_state = state_;
      state_ = kPlaying;
      end_reported_ = false;
      const ResultCode result = StartThreads();
      if (result != TQ_OK) {
        state_ = old_state;
        return result;
      }
      decoder_.Call(kPinVideo, TQ_OK, &IDecoder::SetStopFlag, false);
      renderer_.ForEach([](IRenderer& renderer, uint32_t) { renderer.SetStopped(false); });
      return SetPlaySpeed(1);
    }
    case kPaused:
    case kSteppingForward:
    case kSteppingBackward:
      if (resume_state_ == kReverse) return ReverseToForward();
      break;
    case kReverse:
      return ReverseToForward();
    case kPlaying:
      break;
  }
  state_ = kPlaying;
  display_active_ = true;
  return SetPlaySpeed(1);
}

ResultCode CPlayer::Pause() {
  const PlayState state = state_;
  if (state != kPlaying && state != kReverse) return TQ_ERR_ORDER;
  resume_state_ = state;
  display_active_ = false;
  state_ = kPaused;
  if (SoundOn()) renderer_.Call(kPinAudio, TQ_OK, &IRenderer::EnableSound, false);
  return TQ_OK;
}

ResultCode CPlayer::Resume() {
  if (state_ != kPaused) return TQ_ERR_ORDER;
  const PlayState state = resume_state_;
  display_active_ = true;
  if (state == kPlaying || state == kReverse) state_ = state;
  if (speed_ == 1 && SoundOn() && state == kPlaying) renderer_.Call(kPinAudio, TQ_OK, &IRenderer::EnableSound, true);
  RestartClock();
  return TQ_OK;
}

ResultCode CPlayer::Stop() {
  const PlayState state = state_;
  if (state == kClosed || state == kStopped) return TQ_ERR_ORDER;
  const Control control(*this, Control::kThreads);
  if (!control) return TQ_ERR_ORDER;
  state_ = kStopped;
  display_active_ = false;
  decoder_.Call(kPinVideo, TQ_OK, &IDecoder::SetStopFlag, true);
  EndThreads();
  if (SoundOn()) renderer_.Call(kPinAudio, TQ_OK, &IRenderer::EnableSound, false);

  ResetStages();
  renderer_.ForEach([](IRenderer& renderer, uint32_t) {
    renderer.ClearShownFrame();
    renderer.SetStopped(true);
  });
  if (const std::shared_ptr<ISource> source = source_.Get()) source->SetPosition(kPosFrame, {});
  splitter_.ForEach([](ISplitter& splitter, uint32_t) { splitter.SetNextFrame(0, 0); });
  renderer_.Call(kPinVideo, TQ_OK, &IRenderer::EnableReverseCache, false);
  resume_state_ = kClosed;
  base_period_ms_ = 40;
  return state == kOpened ? TQ_ERR_ORDER : TQ_OK;
}

ResultCode CPlayer::StartThreads() {
  pacing_ = {};
  resync_ = true;
  display_active_ = true;
  if (display_mode_ == 1) {
    display_loop_ = SYS_CreateThread("display", [this] { DisplayLoop(); });
  } else {
    if (timer_type_ != 1 && timer_type_ != 2) return TQ_ERR_NOT_SUPPORTED;
    if (stream_mode_ == 0) base_period_ms_ = 20;
    display_timer_ = SYS_CreateTimer(base_period_ms_, [this] { DisplayTick(); });
    running_timer_ = display_timer_.get();
  }
  pump_loop_ = SYS_CreateThread("pump", [this] { PumpLoop(); });
  if ((display_loop_.joinable() || display_timer_) && pump_loop_.joinable()) return TQ_OK;
  state_ = kStopped;  // ends the one that did start
  EndThreads();
  return TQ_ERR_ALLOC;
}

void CPlayer::EndThreads() {
  link_.bell.Ring();
  PortLock::Waits lends;
  running_timer_ = nullptr;
  display_timer_.reset();
  EndLoop(display_loop_);
  EndLoop(pump_loop_);
}

void CPlayer::EndLoop(std::thread& loop) {
  if (loop.joinable()) loop.join();
}

bool CPlayer::PumpMayRun() const {
  const PlayState state = state_;
  return state != kPaused && (state != kSteppingBackward || resume_state_ == kReverse);
}

void CPlayer::PumpLoop() {
  while (state_ != kStopped) {
    const uint64_t seen = link_.bell.Look();
    Ms wait(100);  // whoever changes something rings
    bool ended = false;
    if (PumpMayRun()) {
      if (const Turn::Step step(pump_turn_); step) wait = PumpStep(&ended);
    }
    // Between two steps, so that the application may seek in it.
    if (ended && state_ != kStopped) {
      link_.callbacks.play_end.Call(this, [&](auto function, void* user) { function(this, user, 0); });
    }
    if (wait > Ms::zero()) link_.bell.Wait(seen, duration_cast<microseconds>(wait));
  }
}

// Empty calls first: the decoders hand out what is finished. Then one unit is read, unless a queue is full.
CPlayer::Ms CPlayer::PumpStep(bool* ended) {
  const bool video_held = decoder_.Flush(kPinVideo) == TQ_ERR_VIDEO_OUT_FULL;
  if (sound_held_) sound_held_ = decoder_.Flush(kPinAudio) == TQ_ERR_AUDIO_OUT_FULL;
  if (video_held || sound_held_) return Ms(10);
  if (pump_.exhausted) return Drain(ended);

  const std::shared_ptr<ISource> source = source_.Get();
  if (!source) return Ms(10);
  ResultCode status = IsFile() && IsReverse() ? source->ReadDataReverse() : source->ReadData();
  if (!IsFile() && status == TQ_OK) splitter_.Call(0, TQ_OK, &ISplitter::StorePreRecordFrame);
  if (status == TQ_OK || status == TQ_ERR_DECODE || status == TQ_ERR_AUDIO_DEVICE) status = splitter_.DeliverFrames();
  if (status == TQ_ERR_END_OF_DATA || status == TQ_ERR_SOURCE_END) {
    pump_.exhausted = true;
    status = splitter_.Call(0, TQ_OK, &ISplitter::EndOfData);
    if (status == TQ_ERR_AUDIO_OUT_FULL) sound_held_ = true;
    return Ms::zero();
  }
  switch (status) {
    case TQ_OK:
    case TQ_ERR_DECODE:
    case TQ_ERR_PRIVATE_OUT_FULL:
      end_reported_ = false;
      return Ms::zero();
    case TQ_ERR_VIDEO_OUT_FULL:
      return Ms::zero();  // the next empty call tells how long it lasts
    case TQ_ERR_AUDIO_OUT_FULL:
      sound_held_ = true;
      return Ms::zero();
    case TQ_ERR_NEED_DATA:
      return Ms(15);  // input rings
    default:
      return Ms(5);  // nobody takes the unit: no decoder, no window yet
  }
}

// The source has ended: first the decoders become empty, then the queues, then the end is told, once.
CPlayer::Ms CPlayer::Drain(bool* ended) {
  if (!IsFile() && !end_of_input_) {  // a live stream went on after all
    pump_.exhausted = false;
    return Ms::zero();
  }
  if (end_reported_) return Ms(100);
  if (decoder_.Call(kPinVideo, TQ_OK, &IDecoder::HasPendingFrames) == TQ_ERR_END_OF_DATA) return Ms(5);
  if (IsReverse()) renderer_.Call(kPinVideo, TQ_OK, &IRenderer::PumpOutput);
  if (!sync_to_audio_) renderer_.Call(kPinAudio, TQ_OK, &IRenderer::PumpOutput);  // else the display plays it
  uint32_t pictures = 0, blocks = 0;
  renderer_.Call(kPinVideo, TQ_OK, &IRenderer::GetBufferValue, kBufferVideoRemain, &pictures);
  if (SoundOn()) renderer_.Call(kPinAudio, TQ_OK, &IRenderer::GetBufferValue, kBufferAudioRemain, &blocks);
  if (pictures != 0 || blocks != 0) return Ms(10);
  end_reported_ = true;
  *ended = true;
  return Ms::zero();
}

}  // namespace tessel
