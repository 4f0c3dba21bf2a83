#include "core/module/decoder_module.h"

#include "core/module/factories.h"

namespace tessel {
namespace {

// What each decode type sets and clears.
struct FlagChange {
  uint32_t set;
  uint32_t clear;
};
constexpr uint32_t kPartial = kDecodeKeyFramesOnly | kDecodeDropB1 | kDecodeDropB2;
constexpr FlagChange kFlagChanges[] = {
    {kDecodeAudio | kDecodeVideo, kPartial},
    {0, kDecodeAudio | kDecodeVideo | kDecodeKeyFramesOnly},
    {kDecodeVideo, kPartial},
    {0, kDecodeVideo | kDecodeKeyFramesOnly},
    {kDecodeAudio, 0},
    {0, kDecodeAudio},
    {kDecodeKeyFramesOnly | kDecodeVideo, 0},
    {kDecodeVideo | kDecodeDropB1, kDecodeDropB2},
    {kDecodeVideo | kDecodeDropB1 | kDecodeDropB2, 0},
    {kDecodeWaitForKey, 0},
    {0, kDecodeWaitForKey},
    {kDecodeCallbackOnly, 0},
    {0, kDecodeCallbackOnly},
    {kDecodeWatermarks, 0},
    {0, kDecodeWatermarks},
};

}  // namespace

ResultCode CDecoder::Receive(uint32_t channel, uint32_t codec, const uint8_t* data, uint32_t length,
                             const UnitInfo& info) {
  if (!data) return TQ_ERR_PARAM;
  const std::shared_ptr<IDecoder> decoder = GetOrMake(channel, codec);
  if (!decoder) return TQ_ERR_ORDER;
  if (length == 0 && std::holds_alternative<std::monostate>(info)) return decoder->EndOfStream();
  return decoder->Decode(data, length, info);
}

std::shared_ptr<IDecoder> CDecoder::Make(uint32_t channel, uint32_t codec) {
  return MakeDecoder(codec, *this, channel);
}

void CDecoder::SetUp(IDecoder& decoder, uint32_t channel, uint32_t codec) {
  decoder.SetDecodeType(settings_[channel].flags);
  for (uint32_t which = 0; which < 2; ++which) {
    const PostProcess& post_process = settings_[channel].post_process[which];
    if (post_process.set) decoder.SetVideoPostProcess(which, post_process.value);
  }
  if (codec == kCodecH264 && hardware_decode_) decoder.EnableHardwareDecode(true);
}

void CDecoder::Close() {
  DropStages();
  std::lock_guard lock(mutex_);
  settings_ = {};
  hardware_decode_ = false;
}

ResultCode CDecoder::SetDecodeType(uint32_t type, uint32_t channel) {
  if (channel >= kMaxChannels || type >= std::size(kFlagChanges)) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  uint32_t& flags = settings_[channel].flags;
  flags = (flags | kFlagChanges[type].set) & ~kFlagChanges[type].clear;
  return Call(channel, TQ_OK, &IDecoder::SetDecodeType, flags);
}

ResultCode CDecoder::SetVideoPostProcess(uint32_t which, uint32_t value, uint32_t channel) {
  if (channel >= kMaxChannels || which > 1) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  settings_[channel].post_process[which] = {true, value};
  return Call(channel, TQ_OK, &IDecoder::SetVideoPostProcess, which, value);
}

ResultCode CDecoder::GetVideoPostProcess(uint32_t which, uint32_t* value, uint32_t channel) {
  if (channel >= kMaxChannels || which > 1 || !value) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  *value = settings_[channel].post_process[which].value;
  return TQ_OK;
}

void CDecoder::SetHardwareDecode(bool on) {
  std::lock_guard lock(mutex_);
  hardware_decode_ = on;
}

ResultCode CDecoder::Release(uint32_t channel) {
  const std::shared_ptr<IDecoder> decoder = Get(channel);
  if (!decoder) return TQ_ERR_PARAM;
  {
    std::lock_guard lock(mutex_);
    settings_[channel].flags = kDecodeVideo | kDecodeAudio;
  }
  return decoder->Release();
}

ResultCode CDecoder::Flush(uint32_t channel) {
  const std::shared_ptr<IDecoder> decoder = Get(channel);
  return decoder ? decoder->Decode(nullptr, 0, {}) : TQ_ERR_NO_OBJECT;
}

}  // namespace tessel
