#include "core/module/decoder_module.h"

#include "core/module/factories.h"

namespace tessel {
namespace {

struct FlagChange {
  uint32_t set = 0;
  uint32_t clear = 0;
};

std::optional<FlagChange> ChangeOf(uint32_t type) {
  constexpr uint32_t kPartly = kDecodeKeyFramesOnly | kDecodeDropB1 | kDecodeDropB2;
  constexpr uint32_t kAnyVideo = kDecodeVideo | kDecodeKeyFramesOnly;
  // clang-format off
  switch (type) {
    case kDecodingAll:             return FlagChange{.set = kDecodeVideo | kDecodeAudio, .clear = kPartly};
    case kDecodingNothing:         return FlagChange{.clear = kAnyVideo | kDecodeAudio};
    case kDecodingVideoOn:         return FlagChange{.set = kDecodeVideo, .clear = kPartly};
    case kDecodingVideoOff:        return FlagChange{.clear = kAnyVideo};
    case kDecodingSoundOn:         return FlagChange{.set = kDecodeAudio};
    case kDecodingSoundOff:        return FlagChange{.clear = kDecodeAudio};
    case kDecodingKeyFrames:       return FlagChange{.set = kAnyVideo};
    case kDecodingDropOneB:        return FlagChange{.set = kDecodeVideo | kDecodeDropB1, .clear = kDecodeDropB2};
    case kDecodingDropTwoB:        return FlagChange{.set = kDecodeVideo | kDecodeDropB1 | kDecodeDropB2};
    case kDecodingCheckNumbers:    return FlagChange{.set = kDecodeWaitForKey};
    case kDecodingIgnoreNumbers:   return FlagChange{.clear = kDecodeWaitForKey};
    case kDecodingSoundToCallback: return FlagChange{.set = kDecodeCallbackOnly};
    case kDecodingSoundToOutput:   return FlagChange{.clear = kDecodeCallbackOnly};
    case kDecodingWatermarks:      return FlagChange{.set = kDecodeWatermarks};
    case kDecodingNoWatermarks:    return FlagChange{.clear = kDecodeWatermarks};
    default:                       return {};
  }
  // clang-format on
}

}  // namespace

ResultCode CDecoderInput::Receive(const uint8_t* data, uint32_t length, const UnitInfo& info) {
  if (!data) return TQ_ERR_PARAM;
  const std::shared_ptr<IDecoder> decoder = module_.GetDecoder(GetMediaType(), GetIndex());
  if (!decoder) return TQ_ERR_ORDER;
  if (length == 0 && std::holds_alternative<std::monostate>(info)) return decoder->EndOfStream();
  if (GetIndex() == kPinVideo) module_.EndPrivateData();  // what stood in front of a picture goes in front of it
  return decoder->Decode(data, length, info);
}

std::shared_ptr<IDecoder> CDecoder::Make(MediaType codec, uint32_t channel) {
  std::shared_ptr<IDecoder> decoder = MakeDecoder(codec, *this, channel);
  if (!decoder) return nullptr;
  decoder->SetDecodeType(settings_.flags[channel]);
  if (channel != kPinVideo) return decoder;
  for (uint32_t which = 0; which < kPostProcesses; ++which) {
    if (settings_.post_process[which]) decoder->SetVideoPostProcess(which, *settings_.post_process[which]);
  }
  if (settings_.speed) decoder->SetPlaySpeed(*settings_.speed);
  decoder->SetVideoWindow(settings_.window);
  if (settings_.engine == kEngineHardware) decoder->EnableHardwareDecode();  // or else it decodes in software
  return decoder;
}

void CDecoder::Close() {
  ReleaseChannels();
  std::lock_guard lock(mutex_);
  settings_ = {};
}

ResultCode CDecoder::SetDecodeType(uint32_t type, uint32_t channel) {
  const std::optional<FlagChange> change = ChangeOf(type);
  if (channel >= kMaxChannels || !change) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  uint32_t& flags = settings_.flags[channel];
  flags = (flags | change->set) & ~change->clear;
  return Call(channel, TQ_OK, &IDecoder::SetDecodeType, flags);
}

uint32_t CDecoder::GetDecodeFlags(Pin channel) {
  std::lock_guard lock(mutex_);
  return settings_.flags[channel];
}

ResultCode CDecoder::SetVideoPostProcess(uint32_t which, uint32_t value) {
  if (which >= kPostProcesses) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  settings_.post_process[which] = value;
  return Call(kPinVideo, TQ_OK, &IDecoder::SetVideoPostProcess, which, value);
}

ResultCode CDecoder::GetVideoPostProcess(uint32_t which, uint32_t* value) {
  if (which >= kPostProcesses || !value) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  *value = settings_.post_process[which].value_or(0);
  return Call(kPinVideo, TQ_OK, &IDecoder::GetVideoPostProcess, which, value);
}

void CDecoder::SetPlaySpeed(int32_t speed) {
  std::lock_guard lock(mutex_);
  settings_.speed = speed;
  Call(kPinVideo, TQ_OK, &IDecoder::SetPlaySpeed, speed);
}

void CDecoder::SetVideoWindow(uintptr_t window) {
  std::lock_guard lock(mutex_);
  settings_.window = window;
  Call(kPinVideo, TQ_OK, &IDecoder::SetVideoWindow, window);
}

void CDecoder::SetDecodeEngine(uint32_t engine) {
  std::lock_guard lock(mutex_);
  settings_.engine = engine;
}

ResultCode CDecoder::DecodeDirect(const uint8_t* data, uint32_t length, const ParsedFrameInfo& info, DecodedUnit* out) {
  const std::shared_ptr<IDecoder> decoder = GetDecoder(InputMediaType(kPinVideo), kPinVideo);
  return decoder ? decoder->DecodeDirect(data, length, info, out) : TQ_ERR_NOT_SUPPORTED;
}

ResultCode CDecoder::DecodePacket(const uint8_t* data, uint32_t length, const PrivateFrameInfo& info) {
  const std::shared_ptr<IDecoder> decoder = GetDecoder(InputMediaType(kPinPrivate), kPinPrivate);
  return decoder ? decoder->DecodePacket(data, length, info) : TQ_ERR_NOT_SUPPORTED;
}

}  // namespace tessel
