// Settings that the player keeps or passes to the module that applies them.
#include "core/player/control.h"

namespace tessel {

ResultCode CPlayer::SetTimerType(uint32_t type) {
  if (state_ != kClosed) return TQ_ERR_ORDER;
  timer_type_ = type;
  return TQ_OK;
}

ResultCode CPlayer::SetDisplayMode(uint32_t mode) {
  if (!IsIdle()) return TQ_ERR_ORDER;
  if (mode > 1) return TQ_ERR_NO_OBJECT;
  display_mode_ = mode;
  return TQ_OK;
}

ResultCode CPlayer::SetStreamMode(uint32_t streams, uint32_t mode) {
  if (state_ != kClosed) return TQ_ERR_ORDER;
  if (mode > 1 || streams > kMaxChannels) return TQ_ERR_PARAM;
  stream_count_ = streams;
  stream_mode_setting_ = mode;
  return TQ_OK;
}

void CPlayer::GetStreamMode(uint32_t* streams, uint32_t* mode) const {
  *streams = stream_count_;
  *mode = stream_mode_setting_;
}

ResultCode CPlayer::SetBufferValue(_TQ_BUFFER_ kind, uint32_t value) {
  switch (kind) {
    case kBufferSource: {
      const ResultCode result = source_.SetBufferSize(value);
      if (result == TQ_OK) source_buffer_size_ = value;
      return result;
    }
    case kBufferVideo:
      if (state_ != kOpened) return TQ_ERR_ORDER;
      if (value == 15 && decode_engine_ == 1) return TQ_ERR_NOT_SUPPORTED;
      if (stream_mode_ == 0) {
        latency_.Reset(value);
        display_nodes_ = value == 15 ? 15 : 6;
      }
      return renderer_.SetBufferValue(kind, value, kPinVideo);
    case kBufferAudio:
      if (state_ != kOpened) return TQ_ERR_ORDER;
      return renderer_.SetBufferValue(kind, value, kPinAudio);
    default:
      return TQ_ERR_NOT_SUPPORTED;
  }
}

ResultCode CPlayer::GetBufferValue(_TQ_BUFFER_ kind, uint32_t* value) {
  if (kind > kBufferAudioRemain) return TQ_ERR_NOT_SUPPORTED;
  if (kind >= kBufferVideo) return renderer_.GetBufferValue(kind, value, kind >= kBufferAudio ? kPinAudio : kPinVideo);
  if (state_ == kClosed || state_ == kStopped) return TQ_ERR_ORDER;
  if (IsFile()) return TQ_ERR_NOT_SUPPORTED;
  const std::shared_ptr<ISource> source = source_.Get();
  if (!source) return TQ_ERR_ORDER;
  const ResultCode result = source->GetBufferValue(kind, value);
  if (result != TQ_OK || kind != kBufferSourceRemain || !end_of_input_ || *value != 0) return result;
  uint32_t pictures = 1, blocks = 1;
  renderer_.GetBufferValue(kBufferVideoRemain, &pictures, kPinVideo);
  renderer_.GetBufferValue(kBufferAudioRemain, &blocks, kPinAudio);
  bool empty = true;
  decoder_.Call(kPinVideo, TQ_OK, &IDecoder::IsQueueEmpty, &empty);
  if (pictures == 0 && blocks == 0 && empty) *value = 0xFFFFFFFF;  // everything that came was shown
  return TQ_OK;
}

ResultCode CPlayer::ResetBuffer(_TQ_BUFFER_ kind) {
  if (kind != kBufferSource && kind != kBufferVideo && kind != kBufferAudio) return TQ_ERR_NOT_SUPPORTED;
  if (kind == kBufferSource && state_ == kClosed) return TQ_ERR_ORDER;
  if (kind == kBufferSource && IsFile()) return TQ_ERR_NOT_SUPPORTED;
  const Control control(*this, Control::kBothTurns);
  if (!control) return TQ_ERR_ORDER;
  if (kind == kBufferSource) {
    ResetStages();
  } else {
    renderer_.Call(kind == kBufferAudio ? kPinAudio : kPinVideo, TQ_OK, &IRenderer::ResetBuffer, kind);
  }
  resync_ = true;
  return TQ_OK;
}

ResultCode CPlayer::ResetSourceBufFlag() {
  const std::shared_ptr<ISource> source = source_.Get();
  return source ? source->ResetSourceBufFlag() : TQ_ERR_ORDER;
}

ResultCode CPlayer::GetMediaInfo(_TQ_MEDIA_INFO_* info) {
  if (state_ == kClosed || !IsFile()) return TQ_ERR_ORDER;
  const std::shared_ptr<ISource> source = source_.Get();
  return source ? source->GetMediaInfo(info) : TQ_ERR_ORDER;
}

ResultCode CPlayer::SetVideoWindow(WindowHandle window, uint32_t region) {
  const Control control(*this, Control::kDisplay);
  if (!control) return TQ_ERR_ORDER;
  renderer_.SetRegionActive(region, window != 0 || region == 0);
  return renderer_.SetVideoWindow(window, region);
}

ResultCode CPlayer::SetVideoDisplayRegion(const _TQ_RECT_* rect, uint32_t region) {
  const Control control(*this, Control::kDisplay);
  return control ? renderer_.SetVideoDisplayRegion(rect, region) : TQ_ERR_ORDER;
}

ResultCode CPlayer::SetVideoEffect(uint32_t effect, int32_t value, uint32_t region) {
  return renderer_.SetVideoEffect(effect, value, region);
}

ResultCode CPlayer::GetVideoEffect(uint32_t effect, int32_t* value, uint32_t region) {
  return IsIdle() ? TQ_ERR_ORDER : renderer_.GetVideoEffect(effect, value, region);
}

// Bits 1 and 2 choose one of two scalings, 4 and 8 switch an effect each.
ResultCode CPlayer::SetDisplayType(uint32_t bits) {
  if (IsIdle()) return TQ_ERR_ORDER;
  if (bits < 1 || bits > 15 || (bits & 3) == 3) return TQ_ERR_PARAM;
  uint32_t accepted = display_type_bits_;
  ResultCode result = TQ_OK;
  if ((bits & 3) != 0) {
    result = SetVideoEffect(5, static_cast<int32_t>(bits & 3), 0);
    accepted = (accepted & ~3u) | (result == TQ_OK ? bits & 3 : 0);
  }
  for (const uint32_t bit : {4u, 8u}) {
    result |= SetVideoEffect(bit == 4 ? 6 : 7, (bits & bit) != 0, 0);
    if (result == TQ_OK) accepted = (accepted & ~bit) | (bits & bit);
  }
  display_type_bits_ = accepted;
  return result;
}

ResultCode CPlayer::GetDisplayType(uint32_t* bits) {
  if (IsIdle()) return TQ_ERR_ORDER;
  if (!bits) return TQ_ERR_PARAM;
  *bits = display_type_bits_;
  return TQ_OK;
}

ResultCode CPlayer::SetRotateAngle(uint32_t region, int32_t code) {
  const Control control(*this, Control::kDisplay);
  if (!control) return TQ_ERR_ORDER;
  if (decode_engine_ == 1) return TQ_ERR_NOT_SUPPORTED;
  renderer_.NeedVideoRenderer();
  return renderer_.Call(kPinVideo, TQ_ERR_ORDER, &IRenderer::SetRotateAngle, region, code);
}

ResultCode CPlayer::SetSkipType(uint32_t type, bool on) {
  if (type != kSkipAudio) return splitter_.SetSkipType(type, on);
  if (!on) {
    _TQ_MEDIA_INFO_ info;
    const std::shared_ptr<ISource> source = source_.Get();
    if (!source) return TQ_ERR_NO_OBJECT;
    if (const ResultCode result = source->GetMediaInfo(&info); result != TQ_OK) return result;
    if (info.audio_tracks == 0) return TQ_ERR_NO_OBJECT;
  }
  sound_on_ = !on;
  SilenceForNow(on || speed_ != 1 || IsReverse());
  return TQ_OK;
}

// Sound that nobody will hear is not even split; what waits of it is dropped.
void CPlayer::SilenceForNow(bool silent) {
  silent = silent || !SoundOn();
  renderer_.Call(kPinAudio, TQ_OK, &IRenderer::EnableAudioOutput, !silent);
  if (silent) renderer_.Call(kPinAudio, TQ_OK, &IRenderer::ResetBuffer, kBufferAudio);
  renderer_.Call(kPinAudio, TQ_OK, &IRenderer::EnableSound, !silent);
  splitter_.SetSkipType(kSkipAudio, silent);
}

ResultCode CPlayer::SetDecodeType(uint32_t type, uint32_t channel) {
  if (channel == kPinVideo) decode_type_ = type;
  return decoder_.SetDecodeType(type, channel);
}

// There is no hardware decoding library on this system: its absence is the answer.
ResultCode CPlayer::SetDecodeEngine(uint32_t engine) {
  if (state_ != kOpened) return TQ_ERR_ORDER;
  if (engine == 1) return display_nodes_ == 15 ? TQ_ERR_NOT_SUPPORTED : TQ_ERR_ORDER;
  return engine == 0 ? TQ_OK : TQ_ERR_PARAM;
}

ResultCode CPlayer::SetDecryptKey(uint32_t type, int32_t bits, const uint8_t* key) {
  const ResultCode result = splitter_.SetDecryptKey(type, bits, key, 0);
  if (result != TQ_OK) return result;
  std::lock_guard lock(key_mutex_);
  key_.type = type;
  key_.bits = bits;
  key_.bytes.assign(key, key && type != 0 ? key + bits / 8 : key);
  return TQ_OK;
}

ResultCode CPlayer::GetDecryptKey(uint32_t* type, int32_t* bits, std::vector<uint8_t>* key) {
  std::lock_guard lock(key_mutex_);
  *type = key_.type;
  *bits = key_.bits;
  *key = key_.bytes;
  return TQ_OK;
}

ResultCode CPlayer::SetVideoTrack(int32_t track) {
  if (track < 0 || track > 16) return TQ_ERR_PARAM;
  const ResultCode of_splitter = splitter_.SetVideoTrack(track);
  return source_.Get() ? source_.SetVideoTrack(track) : of_splitter;
}

ResultCode CPlayer::SetAudioTrack(int32_t track) {
  if (track < 0 || track > 16) return TQ_ERR_PARAM;
  const ResultCode of_splitter = splitter_.SetAudioTrack(track);
  return source_.Get() ? source_.SetAudioTrack(track) : of_splitter;
}

ResultCode CPlayer::SetPreRecordFlag(uint32_t on) {
  if (state_ != kOpened && state_ != kClosed) return TQ_ERR_ORDER;
  if (on > 1) return TQ_ERR_PARAM;
  _TQ_MEDIA_INFO_ info;
  const std::shared_ptr<ISource> source = source_.Get();
  ResultCode result = source ? source->GetMediaInfo(&info) : TQ_ERR_ORDER;
  if (result == TQ_OK) result = splitter_.SetPreRecordFlag(on != 0, info);
  if (result == TQ_OK && on == 0) link_.callbacks.pre_record.Set(nullptr, nullptr);
  return result;
}

// The recording begins with the group of pictures that is on the screen.
ResultCode CPlayer::RegisterPreRecordCB(PreRecordCB function, void* user) {
  uint32_t start_ms = 0xFFFFFFFF;
  renderer_.Call(kPinVideo, TQ_OK, &IRenderer::GetLastFlaggedStamp, &start_ms);
  if (start_ms == 0xFFFFFFFF) return TQ_ERR_ORDER;
  link_.callbacks.pre_record.Set(function, user);
  return splitter_.Call(0, TQ_OK, &ISplitter::StartPreRecord, start_ms);
}

ResultCode CPlayer::GetPictureData(const PictureRequest& request) {
  return renderer_.Call(kPinVideo, TQ_ERR_NO_OBJECT, &IRenderer::GetPictureData, request);
}

ResultCode CPlayer::GetPictureFile(_TQ_PICTURE_ format, int32_t quality, const char* path) {
  return renderer_.Call(kPinVideo, TQ_ERR_NO_OBJECT, &IRenderer::GetPictureFile, format, quality, path);
}

ResultCode CPlayer::GetCropPictureData(_TQ_PICTURE_ format, int32_t quality, TQ_CROP_PIC_INFO* info) {
  return renderer_.Call(kPinVideo, TQ_ERR_NO_OBJECT, &IRenderer::GetCropPictureData, format, quality, info);
}

}  // namespace tessel
