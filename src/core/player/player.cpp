#include "core/player/player.h"

#include "core/player/control.h"

namespace tessel {

CPlayer::CPlayer(uint32_t id) : id_(id) {
  link_.handle = this;
  link_.on_frame_interval = [this](uint32_t interval_ms) {
    base_period_ms_ = interval_ms ? interval_ms : 1;
    SetTimerPeriod();
  };
  source_.SetNextModule(&splitter_);
  splitter_.SetNextModule(&decoder_);
  decoder_.SetNextModule(&renderer_);
}

CPlayer::~CPlayer() { Close(); }

ResultCode CPlayer::Close() {
  const Control control(*this, Control::kThreads);
  if (!control) return TQ_ERR_ORDER;
  if (state_ != kClosed) Stop();
  // Upstream first: closing the source ends its index thread.
  source_.Close();
  splitter_.Close();
  decoder_.Close();
  renderer_.Close();
  link_.callbacks.Clear();
  state_ = kClosed;
  ResetSettings();
  return TQ_OK;
}

void CPlayer::ResetSettings() {
  resume_state_ = kClosed;
  is_file_ = true;
  stream_mode_ = -1;
  resync_ = true;
  end_reported_ = end_of_input_ = sound_held_ = sound_on_ = false;
  sync_to_audio_ = true;
  speed_ = 1;
  decode_type_ = 0;
  timer_type_ = 1;
  display_mode_ = 1;
  base_period_ms_ = 40;
  stream_count_ = stream_mode_setting_ = 0;
  source_buffer_size_ = 0x387000;
  display_nodes_ = 6;
  decode_engine_ = 0;
  display_type_bits_ = 1;
  latency_.Reset(6);
  stream_known_ = false;
  unknown_input_ = {};
  std::lock_guard lock(key_mutex_);
  key_ = {};
}

SystemFormat CPlayer::Format() {
  _TQ_MEDIA_INFO_ info;
  const std::shared_ptr<ISource> source = source_.Get();
  return source && source->GetMediaInfo(&info) == TQ_OK ? info.system_format : kFormatUnknown;
}

void CPlayer::ResetStages() {
  if (const std::shared_ptr<ISource> source = source_.Get()) source->ResetBuffer();
  splitter_.ResetParsers();
  decoder_.ForEach([](IDecoder& decoder, uint32_t) { decoder.Reset(); });
  renderer_.ForEach([](IRenderer& renderer, uint32_t channel) {
    renderer.ResetBuffer(channel == kPinAudio ? kBufferAudio : kBufferVideo);
  });
  pump_ = {};
  sound_held_ = false;
}

}  // namespace tessel
