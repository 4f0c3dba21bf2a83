#include "core/module/splitter_module.h"

#include <algorithm>

#include "core/module/factories.h"

namespace tessel {
namespace {

constexpr SkipType kSkipTypes[] = {kSkipVideo, kSkipAudio, kSkipPrivate, kSkipDamaged};

}  // namespace

ResultCode CSplitterInput::Receive(const uint8_t* data, uint32_t length, const UnitInfo& info) {
  if (!data) return TQ_ERR_PARAM;
  const MediaType format = GetMediaType();
  const std::shared_ptr<ISplitter> splitter = module_.GetSplitter(format, GetIndex());
  SourceChunk* const* const chunk = std::get_if<SourceChunk*>(&info);
  if (!chunk) return TQ_ERR_ORDER;
  if (!splitter) {
    (*chunk)->left = 0;  // kept, the bytes of an unknown format would fill the buffer, and input be refused for ever
    return TQ_ERR_ORDER;
  }
  if (format != kFormatMp4 && (*chunk)->frame_number != 0) {
    splitter->SetNextFrameNumber((*chunk)->frame_number - 1, (*chunk)->stamp_ms);
  }
  return splitter->InputData(data, length, *chunk);
}

std::shared_ptr<ISplitter> CSplitter::Make(MediaType format, uint32_t channel) {
  std::shared_ptr<ISplitter> splitter = MakeSplitter(format, *this, channel);
  if (!splitter) return nullptr;
  for (const SkipType type : kSkipTypes) {
    if (settings_.skip[type]) splitter->SetSkipType(type, true);
  }
  if (settings_.key_bits != 0) splitter->SetDecryptKey(settings_.key_type, settings_.key_bits, settings_.key.data());
  if (settings_.pre_record) splitter->SetPreRecordFlag(true, *settings_.pre_record);
  if (settings_.play_mode) splitter->SetPlayMode(*settings_.play_mode, 0, 0);
  if (settings_.video_track) splitter->SetVideoTrackCnt(*settings_.video_track);
  if (settings_.audio_track) splitter->SetAudioTrackCnt(*settings_.audio_track);
  return splitter;
}

void CSplitter::Close() {
  ReleaseChannels();
  std::lock_guard lock(mutex_);
  settings_ = {};
}

ResultCode CSplitter::SetSkipType(uint32_t type, bool on) {
  if (type != kSkipNothing && std::ranges::count(kSkipTypes, type) == 0) return TQ_ERR_NOT_SUPPORTED;
  std::lock_guard lock(mutex_);
  if (type != kSkipNothing) {
    settings_.skip[type] = on;
  } else if (on) {
    settings_.skip.reset();
  }
  Call(kChannel, TQ_OK, &ISplitter::SetSkipType, type, on);
  return TQ_OK;
}

// Which keys can be used only a splitter knows; until there is one, any key is taken that can be kept.
ResultCode CSplitter::SetDecryptKey(const _TQ_DECRYPT_KEY_& key) {
  const bool can_keep = key.key && key.bits >= 8 && key.bits <= kLongestKeyBits;
  std::lock_guard lock(mutex_);
  const ResultCode result =
      Call(kChannel, can_keep ? TQ_OK : TQ_ERR_PARAM, &ISplitter::SetDecryptKey, key.type, key.bits, key.key);
  if (result != TQ_OK) return result;
  decltype(settings_.key) bytes{};  // the caller's may be the module's own, from GetDecryptKey
  if (can_keep) std::copy_n(key.key, key.bits / 8, bytes.begin());
  settings_.key = bytes;
  settings_.key_type = key.type;
  settings_.key_bits = can_keep ? key.bits : 0;
  return TQ_OK;
}

_TQ_DECRYPT_KEY_ CSplitter::GetDecryptKey() {
  std::lock_guard lock(mutex_);
  return {settings_.key_type, settings_.key_bits, settings_.key_bits != 0 ? settings_.key.data() : nullptr};
}

ResultCode CSplitter::SetPreRecordFlag(bool on, const _TQ_MEDIA_INFO_& info) {
  {
    std::lock_guard lock(mutex_);
    settings_.pre_record = on ? std::optional(info) : std::nullopt;
  }
  // Without the lock: switching off waits for the thread that calls the application.
  return Call(kChannel, TQ_OK, &ISplitter::SetPreRecordFlag, on, info);
}

ResultCode CSplitter::SetPlayMode(PlayMode mode, uint32_t stamp_ms, uint32_t span_ms) {
  std::lock_guard lock(mutex_);
  settings_.play_mode = mode;
  return Call(kChannel, TQ_ERR_PARAM, &ISplitter::SetPlayMode, mode, stamp_ms, span_ms);
}

ResultCode CSplitter::SetVideoTrackCnt(int32_t track) {
  std::lock_guard lock(mutex_);
  settings_.video_track = track;
  return Call(kChannel, TQ_OK, &ISplitter::SetVideoTrackCnt, track);
}

ResultCode CSplitter::SetAudioTrackCnt(int32_t track) {
  std::lock_guard lock(mutex_);
  settings_.audio_track = track;
  return Call(kChannel, TQ_OK, &ISplitter::SetAudioTrackCnt, track);
}

ResultCode CSplitter::ParseFrame(ParseRequest* request, ParsedFrame* frame) {
  const std::shared_ptr<ISplitter> splitter = GetSplitter(InputMediaType(kChannel), kChannel);
  return splitter ? splitter->ParseFrame(request, frame) : TQ_ERR_ORDER;
}

void CSplitter::SetNextFrameNumber(uint32_t number, uint32_t stamp_ms) {
  if (const std::shared_ptr<ISplitter> splitter = Get(kChannel)) splitter->SetNextFrameNumber(number, stamp_ms);
}

}  // namespace tessel
