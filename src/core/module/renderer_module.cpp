#include "core/module/renderer_module.h"

#include <algorithm>

#include "core/module/factories.h"

namespace tessel {
namespace {

// The order in which a new window gets them.
constexpr _TQ_VIDEO_EFFECT_ kEffectOrder[kVideoEffects] = {
    kVideoEffectBrightness, kVideoEffectSaturation,   kVideoEffectContrast, kVideoEffectHue,
    kVideoEffectSharpness,  kVideoEffectVerticalSync, kVideoEffectScaling,  kVideoEffectExpandRange};
constexpr int32_t kStrongestColor = 128;
constexpr int32_t kStrongestWaveLevel = 100;

Pin ChannelOf(_TQ_BUFFER_ kind) { return kind == kBufferAudio || kind == kBufferAudioRemain ? kPinAudio : kPinVideo; }

}  // namespace

ResultCode CRendererInput::Receive(const uint8_t* data, uint32_t length, const UnitInfo& info) {
  const MediaType kind = GetMediaType();
  if (kind != kRendererVideo && kind != kRendererAudio) return TQ_ERR_PARAM;
  const std::shared_ptr<IRenderer> renderer = module_.GetRenderer(kind, GetIndex());
  if (!renderer) return TQ_ERR_ORDER;
  if (const auto* const record = InfoAs<DecodedFrameRecord>(info); record && kind == kRendererVideo) {
    if (record->kind == kKindPrivate) return renderer->InputPrivateData(data, length, *record);
    if (record->kind != kKindPicture && record->kind != kKindSurface) return TQ_OK;
  }
  const ResultCode result = renderer->InputData(data, length, info);
  if (result != TQ_OK) return result;
  module_.player_.display_bell.Ring();
  if (kind == kRendererVideo) module_.player_.flow_bell.Ring();
  return TQ_OK;
}

std::shared_ptr<IRenderer> CRenderer::Make(MediaType kind, uint32_t channel) {
  return kind == kRendererVideo   ? CreateVideoRenderer(channel)
         : kind == kRendererAudio ? CreateAudioRenderer(channel)
                                  : nullptr;
}

// The regions get their settings with their windows.
std::shared_ptr<IRenderer> CRenderer::CreateVideoRenderer(uint32_t channel) {
  if (std::ranges::none_of(settings_.regions, [](const Region& region) { return region.window.has_value(); })) {
    return nullptr;
  }
  std::shared_ptr<IRenderer> renderer = MakeRenderer(kRendererVideo, *this, channel);
  renderer->SetBufferValue(kBufferVideo, settings_.nodes[kPinVideo].value_or(kUsualPictureNodes));
  renderer->SetDisplayType(settings_.video_engine);
  renderer->SetDecodeEngine(settings_.decode_engine);
  renderer->SetMotionFlowMode(settings_.motion_flow);
  renderer->SetStreamTimeMode(settings_.stream_time_mode);
  return renderer;
}

std::shared_ptr<IRenderer> CRenderer::CreateAudioRenderer(uint32_t channel) {
  std::shared_ptr<IRenderer> renderer = MakeRenderer(kRendererAudio, *this, channel);
  if (settings_.nodes[kPinAudio]) renderer->SetBufferValue(kBufferAudio, *settings_.nodes[kPinAudio]);
  renderer->SetDisplayMode(settings_.sound_on_input);
  renderer->SetAudioEngine(settings_.audio_engine);
  renderer->SetVolume(settings_.volume);
  renderer->AdjustWaveAudio(settings_.wave_level);
  renderer->SetSyncGroup(settings_.sound_synced);
  renderer->SetStreamTimeMode(settings_.stream_time_mode);
  return renderer;
}

void CRenderer::Close() {
  ReleaseChannels();
  std::lock_guard lock(mutex_);
  settings_ = {};
}

// ---- windows and effects

ResultCode CRenderer::SetVideoWindow(WindowHandle window, uint32_t number) {
  if (number >= kMaxRegions) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  Region& region = settings_.regions[number];
  region.window = window;
  const std::shared_ptr<IRenderer> renderer = GetRenderer(kRendererVideo, kPinVideo);
  if (!renderer) return TQ_ERR_ALLOC;
  const ResultCode result = renderer->SetRegionWindow(window, number);
  renderer->SetRegionActive(number, region.active);
  if (region.rect) renderer->SetVideoDisplayRegion(&*region.rect, number);
  for (const _TQ_VIDEO_EFFECT_ effect : kEffectOrder) {
    const int32_t value = region.effects[effect];
    if (value != kDefaultEffects[effect]) renderer->SetVideoEffect(effect, value, number);
  }
  return result;
}

ResultCode CRenderer::SetRegionActive(uint32_t region, bool active) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  settings_.regions[region].active = active;
  return Call(kPinVideo, TQ_ERR_ORDER, &IRenderer::SetRegionActive, region, active);
}

ResultCode CRenderer::SetVideoDisplayRegion(const _TQ_RECT_* rect, uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  if (rect && HasHardwareEngine()) return TQ_ERR_NOT_SUPPORTED;  // a new window comes with a null one
  std::lock_guard lock(mutex_);
  settings_.regions[region].rect = rect ? std::optional(*rect) : std::nullopt;
  return Call(kPinVideo, TQ_OK, &IRenderer::SetVideoDisplayRegion, rect, region);
}

ResultCode CRenderer::SetVideoEffect(uint32_t effect, int32_t value, uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  if (effect >= kVideoEffects || HasHardwareEngine()) return TQ_ERR_NOT_SUPPORTED;
  if (effect < kVideoEffectSharpness && (value < 0 || value > kStrongestColor)) value = kDefaultEffects[effect];
  std::lock_guard lock(mutex_);
  ResultCode result = TQ_OK;
  for (uint32_t each = 0; each < kMaxRegions; ++each) {
    if (each != region && effect != kVideoEffectSharpness) continue;  // sharpness goes to all regions
    settings_.regions[each].effects[effect] = value;
    result |= Call(kPinVideo, TQ_OK, &IRenderer::SetVideoEffect, effect, value, each);
  }
  return result;
}

ResultCode CRenderer::GetVideoEffect(uint32_t effect, int32_t* value, uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  if (settings_.regions[region].window.value_or(0) == 0) return TQ_ERR_ORDER;
  if (effect > kVideoEffectSharpness) return TQ_ERR_NOT_SUPPORTED;
  *value = settings_.regions[region].effects[effect];
  return TQ_OK;
}

void CRenderer::NeedVideoRenderer() {
  if (!Get(kPinVideo)) SetVideoWindow(0, 0);
}

ResultCode CRenderer::SetRotateAngle(uint32_t region, int32_t code) {
  if (HasHardwareEngine()) return TQ_ERR_NOT_SUPPORTED;
  NeedVideoRenderer();
  return Call(kPinVideo, TQ_ERR_ORDER, &IRenderer::SetRotateAngle, region, code);
}

ResultCode CRenderer::RenderPrivateData(uint32_t types, bool on) {
  NeedVideoRenderer();
  return Call(kPinVideo, TQ_ERR_ORDER, &IRenderer::RenderPrivateData, types, on);
}

ResultCode CRenderer::RenderPrivateDataEx(uint32_t type, uint32_t parts, bool on) {
  NeedVideoRenderer();
  return Call(kPinVideo, TQ_ERR_ORDER, &IRenderer::RenderPrivateDataEx, type, parts, on);
}

ResultCode CRenderer::SetOverlayPriInfoFlag(uint32_t flags, bool on) {
  NeedVideoRenderer();
  return Call(kPinVideo, TQ_ERR_ORDER, &IRenderer::SetOverlayPriInfoFlag, flags, on);
}

ResultCode CRenderer::FEC_Enable() {
  NeedVideoRenderer();
  return OnFisheye(&IRenderer::FEC_Enable);
}

ResultCode CRenderer::VIE_SetModuConfig(int32_t modules, bool on) {
  NeedVideoRenderer();
  return OnEnhancement(&IRenderer::VIE_SetModuConfig, modules, on);
}

// ---- queues

ResultCode CRenderer::SetBufferValue(_TQ_BUFFER_ kind, uint32_t nodes) {
  constexpr uint32_t kMostPictures = 50, kMostBlocks = 25, kUsualBlocks = 15;
  const Pin channel = ChannelOf(kind);
  std::lock_guard lock(mutex_);
  if (!Get(channel) && (nodes == 0 || nodes > (channel == kPinVideo ? kMostPictures : kMostBlocks))) {
    nodes = channel == kPinVideo ? kUsualPictureNodes : kUsualBlocks;
  }
  settings_.nodes[channel] = nodes;
  return Call(channel, TQ_OK, &IRenderer::SetBufferValue, kind, nodes);
}

// A queue that does not exist yet has the length that was asked for, and is empty.
ResultCode CRenderer::GetBufferValue(_TQ_BUFFER_ kind, uint32_t* value) {
  if (kind < kBufferVideo || kind > kBufferAudioRemain) return TQ_ERR_NOT_SUPPORTED;
  const Pin channel = ChannelOf(kind);
  if (Call(channel, TQ_ERR_ORDER, &IRenderer::GetBufferValue, kind, value) == TQ_OK) return TQ_OK;
  std::lock_guard lock(mutex_);
  *value = kind == kBufferVideo || kind == kBufferAudio ? settings_.nodes[channel].value_or(kUsualPictureNodes) : 0;
  return TQ_OK;
}

ResultCode CRenderer::SetStreamTimeMode(uint32_t mode) {
  std::lock_guard lock(mutex_);
  settings_.stream_time_mode = mode;
  Call(kPinAudio, TQ_OK, &IRenderer::SetStreamTimeMode, mode);
  return Call(kPinVideo, TQ_OK, &IRenderer::SetStreamTimeMode, mode);
}

ResultCode CRenderer::PutFrame(ByteSpan picture, const DecodedFrameRecord& record) {
  return Call(kPinVideo, TQ_ERR_ORDER, &IRenderer::PutFrame, picture.data(), static_cast<uint32_t>(picture.size()),
              record);
}

void CRenderer::PopFrame(Pin channel) {
  if (const std::shared_ptr<IRenderer> renderer = Get(channel)) renderer->PopFrame();
}

// ---- motion flow

void CRenderer::SetMotionFlowMode(bool on) {
  std::lock_guard lock(mutex_);
  settings_.motion_flow = on;
  Call(kPinVideo, TQ_OK, &IRenderer::SetMotionFlowMode, on);
}

void CRenderer::PutComputed(const DecodedFrameRecord& record) {
  if (const std::shared_ptr<IRenderer> renderer = Get(kPinVideo)) renderer->PutComputed(record);
}

void CRenderer::PassDiverted(float frame_rate) {
  if (const std::shared_ptr<IRenderer> renderer = Get(kPinVideo)) renderer->PassDiverted(frame_rate);
}

// ---- sound

ResultCode CRenderer::SetVolume(uint16_t volume) {
  std::lock_guard lock(mutex_);
  settings_.volume = volume;
  return Call(kPinAudio, TQ_OK, &IRenderer::SetVolume, volume);
}

ResultCode CRenderer::GetVolume(uint16_t* volume) {
  std::lock_guard lock(mutex_);
  const ResultCode result = Call(kPinAudio, TQ_OK, &IRenderer::GetVolume, &settings_.volume);
  *volume = settings_.volume;
  return result;
}

ResultCode CRenderer::AdjustWaveAudio(int32_t level) {
  if (level < -kStrongestWaveLevel || level > kStrongestWaveLevel) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  settings_.wave_level = level;
  return Call(kPinAudio, TQ_OK, &IRenderer::AdjustWaveAudio, level);
}

ResultCode CRenderer::SetDisplayMode(bool sound_on_input) {
  std::lock_guard lock(mutex_);
  settings_.sound_on_input = sound_on_input;
  return Call(kPinAudio, TQ_OK, &IRenderer::SetDisplayMode, sound_on_input);
}

ResultCode CRenderer::SetSyncGroup(bool sound_synced) {
  std::lock_guard lock(mutex_);
  settings_.sound_synced = sound_synced;
  return Call(kPinAudio, TQ_OK, &IRenderer::SetSyncGroup, sound_synced);
}

// ---- engines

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

ResultCode CRenderer::SetDecodeEngine(uint32_t engine) {
  std::lock_guard lock(mutex_);
  settings_.decode_engine = engine;
  return Call(kPinVideo, TQ_OK, &IRenderer::SetDecodeEngine, engine);
}

bool CRenderer::HasHardwareEngine() {
  std::lock_guard lock(mutex_);
  return settings_.decode_engine == kEngineHardware;
}

}  // namespace tessel
