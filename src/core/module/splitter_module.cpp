#include "core/module/splitter_module.h"

#include "core/module/factories.h"

namespace tessel {

ResultCode CSplitter::Receive(uint32_t channel, uint32_t system_format, const uint8_t* data, uint32_t length,
                              const UnitInfo& info) {
  if (!data) return TQ_ERR_PARAM;
  const auto* chunk = std::get_if<SourceChunk*>(&info);
  const std::shared_ptr<ISplitter> splitter = GetOrMake(channel, system_format);
  if (!splitter || !chunk) return TQ_ERR_ORDER;
  if (system_format != kFormatMp4 && (*chunk)->frame_number != 0) {
    splitter->SetNextFrame((*chunk)->frame_number - 1, (*chunk)->stamp_ms);
  }
  return splitter->InputData(data, length, *chunk);
}

std::shared_ptr<ISplitter> CSplitter::Make(uint32_t channel, uint32_t system_format) {
  return MakeSplitter(system_format, *this, channel);
}

void CSplitter::SetUp(ISplitter& splitter, uint32_t, uint32_t) {
  for (const uint32_t type : {kSkipVideo, kSkipAudio, kSkipPrivate, kSkipDamaged}) {
    if (settings_.skip[type]) splitter.SetSkipType(type, true);
  }
  if (!settings_.key.empty()) splitter.SetDecryptKey(settings_.key_type, settings_.key_bits, settings_.key.data());
  if (settings_.pre_record) splitter.SetPreRecordFlag(true, settings_.pre_record_info);
  if (settings_.play_mode) splitter.SetPlayMode(settings_.play_mode, 0, 0);
  if (settings_.video_track >= 0) splitter.SetVideoTrackCnt(settings_.video_track);
  if (settings_.audio_track >= 0) splitter.SetAudioTrackCnt(settings_.audio_track);
}

void CSplitter::Close() {
  DropStages();
  std::lock_guard lock(mutex_);
  settings_ = {};
}

ResultCode CSplitter::SetSkipType(uint32_t type, bool on) {
  if (type == 4 || type > kSkipDamaged) return TQ_ERR_NOT_SUPPORTED;
  if (type == kSkipNothing && !on) return TQ_OK;
  std::lock_guard lock(mutex_);
  if (type == kSkipNothing) {
    for (bool& skip : settings_.skip) skip = false;
  } else {
    settings_.skip[type] = on;
  }
  ForEach([&](ISplitter& splitter, uint32_t) { splitter.SetSkipType(type, on); });
  return TQ_OK;
}

ResultCode CSplitter::SetDecryptKey(uint32_t type, int32_t bits, const uint8_t* key, uint32_t channel) {
  std::lock_guard lock(mutex_);
  if (const std::shared_ptr<ISplitter> splitter = Get(channel)) {
    const ResultCode result = splitter->SetDecryptKey(type, bits, key);
    if (result != TQ_OK) return result;
    if (type == 0) settings_.key.clear();
  } else if (channel >= kMaxChannels || bits < 8 || bits > 256 || !key) {
    return TQ_ERR_PARAM;
  }
  // Kept by its length: keys hold zero bytes. A splitter made later, for another format, needs it too.
  if (type != 0) settings_.key.assign(key, key + bits / 8);
  settings_.key_type = type;
  settings_.key_bits = bits;
  return TQ_OK;
}

ResultCode CSplitter::SetPreRecordFlag(bool on, const _TQ_MEDIA_INFO_& info) {
  {
    std::lock_guard lock(mutex_);
    settings_.pre_record = on;
    settings_.pre_record_info = info;
  }
  // Switching off waits for the thread that calls the application.
  return Call(0, TQ_OK, &ISplitter::SetPreRecordFlag, on, info);
}

ResultCode CSplitter::SetPlayMode(uint32_t mode, uint32_t stamp, uint32_t span) {
  std::lock_guard lock(mutex_);
  settings_.play_mode = mode;
  return Call(0, TQ_ERR_PARAM, &ISplitter::SetPlayMode, mode, stamp, span);
}

ResultCode CSplitter::SetVideoTrack(int32_t track) {
  std::lock_guard lock(mutex_);
  settings_.video_track = track;
  return Call(0, TQ_OK, &ISplitter::SetVideoTrackCnt, track);
}

ResultCode CSplitter::SetAudioTrack(int32_t track) {
  std::lock_guard lock(mutex_);
  settings_.audio_track = track;
  return Call(0, TQ_OK, &ISplitter::SetAudioTrackCnt, track);
}

ResultCode CSplitter::DeliverFrames() {
  ResultCode result = TQ_ERR_ORDER;
  for (uint32_t channel = 0; channel < kMaxChannels; ++channel) {
    if (const std::shared_ptr<ISplitter> splitter = Get(channel)) {
      result = splitter->DeliverFrame();
      if (result != TQ_OK) return result;
    }
  }
  return result;
}

void CSplitter::ResetParsers() {
  ForEach([](ISplitter& splitter, uint32_t) { splitter.ResetParser(); });
}

}  // namespace tessel
