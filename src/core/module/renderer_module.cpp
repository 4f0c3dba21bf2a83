#include "core/module/renderer_module.h"

#include <algorithm>

#include "core/module/factories.h"

namespace tessel {
namespace {

constexpr uint32_t kVideoEngines = 2;  // numbered from 1; both show pictures in the same way
constexpr int32_t kMaxWaveLevel = 100;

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
  const auto regions = player_.settings.Get(&PlayerSettings::regions);
  if (kind == kRendererVideo && std::ranges::none_of(regions, &RegionSettings::in_use)) return nullptr;
  return MakeRenderer(kind, *this, channel);
}

// --- Windows and effects ---

ResultCode CRenderer::SetVideoWindow(WindowHandle window, uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  const bool can_show = GetVideoEngine() <= kVideoEngines;
  player_.settings.Change([&](PlayerSettings& all) {
    all.regions[region].in_use = true;
    all.regions[region].window = can_show ? window : 0;
  });
  if (!GetRenderer(kRendererVideo, kPinVideo)) return TQ_ERR_ALLOC;
  return can_show ? TQ_OK : TQ_ERR_NOT_SUPPORTED;
}

ResultCode CRenderer::SetVideoDisplayRegion(const _TQ_RECT_* rect, uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  // Null is allowed, because Kavra_SetVideoWindow passes it for every new window.
  if (rect && HasHardwareEngine()) return TQ_ERR_NOT_SUPPORTED;
  return player_.settings.Change([&](PlayerSettings& all) { return all.regions[region].SetPart(rect); });
}

ResultCode CRenderer::SetVideoEffect(uint32_t effect, int32_t value, uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  if (effect >= kVideoEffects || HasHardwareEngine()) return TQ_ERR_NOT_SUPPORTED;
  const bool needs_window = effect == kVideoEffectScaling || effect == kVideoEffectVerticalSync;
  const bool has_renderer = Get(kPinVideo) != nullptr;
  return player_.settings.Change([&](PlayerSettings& all) {
    if (needs_window && has_renderer && all.regions[region].window == 0) return TQ_ERR_ORDER;
    if (effect != kVideoEffectSharpness) return all.regions[region].SetEffect(effect, value);
    for (RegionSettings& each : all.regions) each.SetEffect(effect, value);
    return TQ_OK;
  });
}

ResultCode CRenderer::GetVideoEffect(uint32_t effect, int32_t* value, uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  const RegionSettings settings = player_.settings.Get(&PlayerSettings::regions)[region];
  if (settings.window == 0) return TQ_ERR_ORDER;
  if (effect > kVideoEffectSharpness) return TQ_ERR_NOT_SUPPORTED;
  *value = effect == kVideoEffectSharpness ? settings.effects.sharpness : settings.effects.colors[effect];
  return TQ_OK;
}

ResultCode CRenderer::SetRotateAngle(uint32_t region, int32_t code) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  if (HasHardwareEngine()) return TQ_ERR_NOT_SUPPORTED;
  return player_.settings.Change([&](PlayerSettings& all) { return all.regions[region].SetRotation(code); });
}

void CRenderer::EnsureVideoRenderer() {
  if (!Get(kPinVideo)) SetVideoWindow(0, 0);
}

ResultCode CRenderer::RenderPrivateData(uint32_t types, bool on) {
  EnsureVideoRenderer();
  return Call(kPinVideo, TQ_ERR_ORDER, &IRenderer::RenderPrivateData, types, on);
}

ResultCode CRenderer::RenderPrivateDataEx(uint32_t type, uint32_t parts, bool on) {
  EnsureVideoRenderer();
  return Call(kPinVideo, TQ_ERR_ORDER, &IRenderer::RenderPrivateDataEx, type, parts, on);
}

ResultCode CRenderer::SetOverlayPriInfoFlag(uint32_t flags, bool on) {
  EnsureVideoRenderer();
  return Call(kPinVideo, TQ_ERR_ORDER, &IRenderer::SetOverlayPriInfoFlag, flags, on);
}

ResultCode CRenderer::EnableFisheye() {
  EnsureVideoRenderer();
  const std::shared_ptr<IFisheye> fisheye = GetFisheye();
  return fisheye ? fisheye->Enable() : TQ_ERR_FEC_NOT_ENABLED;
}

ResultCode CRenderer::SetEnhancement(int32_t modules, bool on) {
  EnsureVideoRenderer();
  const std::shared_ptr<IEnhancement> enhancement = GetEnhancement();
  return enhancement ? enhancement->SetModuConfig(modules, on) : TQ_ERR_ORDER;
}

std::shared_ptr<IFisheye> CRenderer::GetFisheye() {
  const std::shared_ptr<IRenderer> renderer = Get(kPinVideo);
  return {renderer, renderer ? renderer->GetFisheye() : nullptr};
}

std::shared_ptr<IEnhancement> CRenderer::GetEnhancement() {
  const std::shared_ptr<IRenderer> renderer = Get(kPinVideo);
  return {renderer, renderer ? renderer->GetEnhancement() : nullptr};
}

// --- Queues ---

// The picture queue has only three possible lengths: 1 for the least delay, 15 for the smoothest view, and the default.
ResultCode CRenderer::SetBufferValue(_TQ_BUFFER_ kind, uint32_t nodes) {
  constexpr uint32_t kMinPictures = 1, kMaxPictures = 15, kDefaultPictures = 6, kMaxBlocks = 25, kDefaultBlocks = 15;
  if (ChannelOf(kind) == kPinVideo) {
    const bool known = nodes == kMinPictures || nodes == kMaxPictures;
    player_.settings.Set(&PlayerSettings::picture_nodes, known ? nodes : kDefaultPictures);
  } else {
    player_.settings.Set(&PlayerSettings::sound_nodes, nodes != 0 && nodes <= kMaxBlocks ? nodes : kDefaultBlocks);
  }
  return TQ_OK;
}

// A queue that does not exist yet is reported as empty, with the length that was set for it.
ResultCode CRenderer::GetBufferValue(_TQ_BUFFER_ kind, uint32_t* value) {
  if (kind < kBufferVideo || kind > kBufferAudioRemain) return TQ_ERR_NOT_SUPPORTED;
  if (Call(ChannelOf(kind), TQ_ERR_ORDER, &IRenderer::GetBufferValue, kind, value) == TQ_OK) return TQ_OK;
  *value = kind == kBufferVideo   ? player_.settings.Get(&PlayerSettings::picture_nodes)
           : kind == kBufferAudio ? player_.settings.Get(&PlayerSettings::sound_nodes)
                                  : 0;
  return TQ_OK;
}

ResultCode CRenderer::PutFrame(ByteSpan picture, const DecodedFrameRecord& record) {
  return Call(kPinVideo, TQ_ERR_ORDER, &IRenderer::PutFrame, picture.data(), static_cast<uint32_t>(picture.size()),
              record);
}

void CRenderer::PopFrame(Pin channel) {
  if (const std::shared_ptr<IRenderer> renderer = Get(channel)) renderer->PopFrame();
}

// --- Motion flow ---

void CRenderer::SetMotionFlowMode(bool on) {
  player_.settings.Set(&PlayerSettings::motion_flow, on);
  const std::shared_ptr<IRenderer> renderer = Get(kPinVideo);
  if (renderer && !on) renderer->ReleaseDiverted();
}

void CRenderer::PutComputed(const DecodedFrameRecord& record) {
  if (const std::shared_ptr<IRenderer> renderer = Get(kPinVideo)) renderer->PutComputed(record);
}

void CRenderer::PassDiverted(float frame_rate) {
  if (const std::shared_ptr<IRenderer> renderer = Get(kPinVideo)) renderer->PassDiverted(frame_rate);
}

// --- Sound ---

ResultCode CRenderer::SetVolume(uint16_t volume) {
  player_.settings.Set(&PlayerSettings::volume, volume);
  if (const std::shared_ptr<IRenderer> renderer = Get(kPinAudio)) renderer->ApplyVolume();
  return TQ_OK;
}

ResultCode CRenderer::AdjustWaveAudio(int32_t level) {
  if (level < -kMaxWaveLevel || level > kMaxWaveLevel) return TQ_ERR_PARAM;
  player_.settings.Set(&PlayerSettings::wave_level, level);
  if (const std::shared_ptr<IRenderer> renderer = Get(kPinAudio)) renderer->ApplyVolume();
  return TQ_OK;
}

// --- Engines ---

ResultCode CRenderer::SetVideoEngine(uint32_t engine) {
  if (Get(kPinVideo)) return TQ_ERR_ORDER;
  player_.settings.Set(&PlayerSettings::video_engine, engine);
  return TQ_OK;
}

ResultCode CRenderer::SetAudioEngine(uint32_t engine) {
  if (Get(kPinAudio)) return TQ_ERR_ORDER;
  player_.settings.Set(&PlayerSettings::audio_engine, engine);
  return TQ_OK;
}

}  // namespace tessel
