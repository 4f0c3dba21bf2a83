#include "core/module/renderer_module.h"

#include <algorithm>

#include "core/module/factories.h"

namespace tessel {
namespace {

constexpr int32_t kDefaultEffects[kVideoEffects] = {64, 64, 64, 64, 64, 1, 0, 0};
constexpr uint32_t kEffectOrder[kVideoEffects] = {0, 1, 2, 3, 4, 7, 5, 6};  // 5 and 6 build on 7
constexpr uint32_t kSharpness = 4;

}  // namespace

ResultCode CRenderer::Receive(uint32_t channel, uint32_t kind, const uint8_t* data, uint32_t length,
                              const UnitInfo& info) {
  if (kind != kRendererVideo && kind != kRendererAudio) return TQ_ERR_PARAM;
  const std::shared_ptr<IRenderer> renderer = GetOrMake(channel, kind);
  if (!renderer) return TQ_ERR_ORDER;
  const auto* record = InfoAs<DecodedFrameRecord>(info);
  if (kind == kRendererVideo && record && record->kind == kKindPrivate) {
    return renderer->InputPrivateData(data, length, *record);
  }
  return renderer->InputData(data, length, info);
}

std::shared_ptr<IRenderer> CRenderer::Make(uint32_t channel, uint32_t kind) {
  const bool has_window = std::any_of(std::begin(settings_.regions), std::end(settings_.regions),
                                      [](const Region& region) { return region.window.has_value(); });
  return kind == kRendererAudio || has_window ? MakeRenderer(kind, *this, channel) : nullptr;
}

void CRenderer::SetUp(IRenderer& renderer, uint32_t, uint32_t kind) {
  const auto& buffer = settings_.buffers[kind == kRendererAudio];
  if (buffer) renderer.SetBufferValue(buffer->kind, buffer->value);
  if (settings_.stream_time_mode) renderer.SetStreamTimeMode(*settings_.stream_time_mode);
  if (kind == kRendererAudio) {
    renderer.SetAudioEngine(settings_.audio_engine);
    renderer.SetVolume(settings_.volume);
    renderer.AdjustWaveAudio(settings_.wave_level);
    renderer.SetSyncGroup(settings_.sync_group);
    return;
  }
  renderer.SetDisplayType(settings_.video_engine);
  renderer.SetDecodeEngine(settings_.decode_engine);
  for (uint32_t region = 0; region < kMaxRegions; ++region) {
    if (settings_.regions[region].window) SetUpRegion(renderer, region);
  }
}

ResultCode CRenderer::SetUpRegion(IRenderer& renderer, uint32_t number) {
  const Region& region = settings_.regions[number];
  const ResultCode result = renderer.SetRegionWindow(*region.window, number);
  renderer.SetRegionActive(number, region.active);
  if (region.rect) renderer.SetVideoDisplayRegion(&*region.rect, number);
  for (const uint32_t effect : kEffectOrder) {
    if (region.effects[effect] != kDefaultEffects[effect]) {
      renderer.SetVideoEffect(effect, region.effects[effect], number);
    }
  }
  return result;
}

void CRenderer::Close() {
  DropStages();
  std::lock_guard lock(mutex_);
  settings_ = {};
}

ResultCode CRenderer::SetVideoWindow(WindowHandle window, uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  std::shared_ptr<IRenderer> renderer;
  std::lock_guard lock(mutex_);
  settings_.regions[region].window = window;
  renderer = GetOrMake(kPinVideo, kRendererVideo);
  return renderer ? SetUpRegion(*renderer, region) : TQ_ERR_ALLOC;
}

ResultCode CRenderer::NeedVideoRenderer() { return Get(kPinVideo) ? TQ_OK : SetVideoWindow(0, 0); }

ResultCode CRenderer::SetRegionActive(uint32_t region, bool active) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  settings_.regions[region].active = active;
  return Call(kPinVideo, TQ_ERR_ORDER, &IRenderer::SetRegionActive, region, active);
}

ResultCode CRenderer::SetVideoDisplayRegion(const _TQ_RECT_* rect, uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  if (settings_.decode_engine == 1) return TQ_ERR_NOT_SUPPORTED;
  settings_.regions[region].rect = rect ? std::optional(*rect) : std::nullopt;
  return Call(kPinVideo, TQ_OK, &IRenderer::SetVideoDisplayRegion, rect, region);
}

ResultCode CRenderer::SetVideoEffect(uint32_t effect, int32_t value, uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  if (settings_.decode_engine == 1 || effect >= kVideoEffects) return TQ_ERR_NOT_SUPPORTED;
  if (effect < kSharpness && (value < 0 || value > 128)) value = kDefaultEffects[effect];
  ResultCode result = TQ_OK;
  for (uint32_t each = 0; each < kMaxRegions; ++each) {
    if (each != region && effect != kSharpness) continue;  // sharpness goes to all regions
    settings_.regions[each].effects[effect] = value;
    result |= Call(kPinVideo, TQ_OK, &IRenderer::SetVideoEffect, effect, value, each);
  }
  return result;
}

ResultCode CRenderer::GetVideoEffect(uint32_t effect, int32_t* value, uint32_t region) {
  if (region >= kMaxRegions || !value) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  if (!settings_.regions[region].window.value_or(0)) return TQ_ERR_ORDER;
  if (effect > kSharpness) return TQ_ERR_NOT_SUPPORTED;
  *value = settings_.regions[region].effects[effect];
  return TQ_OK;
}

ResultCode CRenderer::SetBufferValue(_TQ_BUFFER_ kind, uint32_t value, uint32_t channel) {
  if (channel > kPinAudio) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  if (const std::shared_ptr<IRenderer> renderer = Get(channel)) {
    settings_.buffers[channel] = {kind, value};
    return renderer->SetBufferValue(kind, value);
  }
  if (kind == kBufferVideo && (value == 0 || value > 50)) value = 6;
  if (kind == kBufferAudio && (value == 0 || value > 25)) value = 15;
  settings_.buffers[channel] = {kind, value};
  return TQ_OK;
}

ResultCode CRenderer::GetBufferValue(_TQ_BUFFER_ kind, uint32_t* value, uint32_t channel) {
  if (channel > kPinAudio || !value) return TQ_ERR_PARAM;
  if (Call(channel, TQ_ERR_ORDER, &IRenderer::GetBufferValue, kind, value) == TQ_OK) return TQ_OK;
  std::lock_guard lock(mutex_);
  const auto& buffer = settings_.buffers[channel];
  if (kind == kBufferVideo || kind == kBufferAudio) {
    *value = buffer ? buffer->value : 6;
  } else if (kind == kBufferVideoRemain || kind == kBufferAudioRemain) {
    *value = 0;
  } else {
    return TQ_ERR_NOT_SUPPORTED;
  }
  return TQ_OK;
}

ResultCode CRenderer::SetVolume(uint16_t volume) {
  std::lock_guard lock(mutex_);
  settings_.volume = volume;
  return Call(kPinAudio, TQ_OK, &IRenderer::SetVolume, volume);
}

ResultCode CRenderer::GetVolume(uint16_t* volume) {
  if (!volume) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  const ResultCode result = Call(kPinAudio, TQ_OK, &IRenderer::GetVolume, &settings_.volume);
  *volume = settings_.volume;
  return result;
}

ResultCode CRenderer::AdjustWaveAudio(int32_t level) {
  if (level < -100 || level > 100) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  settings_.wave_level = level;
  return Call(kPinAudio, TQ_OK, &IRenderer::AdjustWaveAudio, level);
}

ResultCode CRenderer::SetVideoEngine(uint32_t engine) {
  std::lock_guard lock(mutex_);
  if (Get(kPinVideo)) return TQ_ERR_ORDER;
  settings_.video_engine = engine;
  return TQ_OK;
}

ResultCode CRenderer::SetAudioEngine(uint32_t engine) {
  std::lock_guard lock(mutex_);
  if (Get(kPinAudio)) return TQ_ERR_ORDER;
  settings_.audio_engine = engine;
  return TQ_OK;
}

uint32_t CRenderer::GetVideoEngine() {
  std::lock_guard lock(mutex_);
  return settings_.video_engine;
}

uint32_t CRenderer::GetAudioEngine() {
  std::lock_guard lock(mutex_);
  return settings_.audio_engine;
}

ResultCode CRenderer::SetStreamTimeMode(uint32_t mode) {
  std::lock_guard lock(mutex_);
  settings_.stream_time_mode = mode;
  Call(kPinAudio, TQ_OK, &IRenderer::SetStreamTimeMode, mode);
  return Call(kPinVideo, TQ_OK, &IRenderer::SetStreamTimeMode, mode);
}

ResultCode CRenderer::SetDecodeEngine(uint32_t engine) {
  std::lock_guard lock(mutex_);
  settings_.decode_engine = engine;
  return Call(kPinVideo, TQ_OK, &IRenderer::SetDecodeEngine, engine);
}

ResultCode CRenderer::SetSyncGroup(uint32_t group) {
  std::lock_guard lock(mutex_);
  settings_.sync_group = group;
  return Call(kPinAudio, TQ_OK, &IRenderer::SetSyncGroup, group);
}

ResultCode CRenderer::PutFrameWithPrivateData(const uint8_t* data, uint32_t length, const uint8_t* private_data,
                                              uint32_t private_length, const DecodedFrameRecord& record) {
  const std::shared_ptr<IRenderer> renderer = Get(kPinVideo);
  if (!renderer) return TQ_ERR_ORDER;
  ResultCode result = TQ_OK;
  if (private_data && private_length) {
    DecodedFrameRecord of_private;
    of_private.kind = kKindPrivate;
    of_private.stamp_ms = record.stamp_ms;
    result = renderer->InputPrivateData(private_data, private_length, of_private);
  }
  return result | renderer->InputData(data, length, &record);
}

}  // namespace tessel
