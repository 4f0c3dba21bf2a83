// How the pictures of a port are shown.
#include "capi/port_call.h"

namespace tessel {
namespace {

// The video effects, in the order of the arguments of Kavra_SetColor.
constexpr _TQ_VIDEO_EFFECT_ kColors[] = {kVideoEffectBrightness, kVideoEffectContrast, kVideoEffectSaturation,
                                         kVideoEffectHue};

// Applications number the engines for pictures from 1, then those for sound. The player numbers each kind from 1.
constexpr uint32_t kVideoEngines = 3;
constexpr uint32_t kAudioEngines = 4;

}  // namespace
}  // namespace tessel

using namespace tessel;

KAVRA_BOOL Kavra_SetVideoWindow(int32_t port, uint32_t region, uintptr_t window) {
  return Do(port, kControl, [=](CPortRecord& record) {
    if (region != kMainRegion || window == 0) return TQ_ERR_PARAM;
    if (const ResultCode result = TQ_SetVideoWindow(record.player, window, region); result != TQ_OK) return result;
    record.window = window;  // the old window may no longer exist when the port needs its window again
    return TQ_SetVideoDisplayRegion(record.player, nullptr, region);
  });
}

KAVRA_BOOL Kavra_SetDisplayRegion(int32_t port, uint32_t region, const _TQ_RECT_* rect, uintptr_t window,
                                  uint32_t enable) {
  return Do(port, kControl, [=](CPortRecord& record) {
    if (region != kMainRegion && (window != 0 || !enable)) {
      const ResultCode result = TQ_SetVideoWindow(record.player, enable ? window : 0, region);
      if (result != TQ_OK) return result;
    }
    return TQ_SetVideoDisplayRegion(record.player, region == kMainRegion || enable ? rect : nullptr, region);
  });
}

KAVRA_BOOL Kavra_SetDisplayType(int32_t port, int32_t type) {
  return Forward(port, kControl, TQ_SetDisplayType, static_cast<uint32_t>(type));
}
int32_t Kavra_GetDisplayType(int32_t port) {
  return Query<int32_t>(port, 0, [](CPortRecord& record, int32_t* type) {
    uint32_t bits = 0;
    const ResultCode result = TQ_GetDisplayType(record.player, &bits);
    *type = static_cast<int32_t>(bits);
    return result;
  });
}

KAVRA_BOOL Kavra_SetDisplayMode(int32_t port, uint32_t mode) {
  return Forward(port, kControl, TQ_SetDisplayMode, mode);
}

KAVRA_BOOL Kavra_SetDisplayEngine(int32_t port, uint32_t engine) {
  return Do(port, kControl, [engine](CPortRecord& record) {
    if (engine == 0 || engine > kVideoEngines + kAudioEngines) return TQ_ERR_PARAM;
    return engine <= kVideoEngines ? TQ_SetVideoEngine(record.player, engine)
                                   : TQ_SetAudioEngine(record.player, engine - kVideoEngines);
  });
}

KAVRA_BOOL Kavra_SetTimerType(int32_t port, uint32_t type, uint32_t) {
  return Do(port, kControl, [type](CPortRecord& record) {
    return type == 1 || type == 2 ? TQ_SetTimerType(record.player, type) : TQ_ERR_PARAM;
  });
}
KAVRA_BOOL Kavra_GetTimerType(int32_t port, uint32_t* type, uint32_t) {
  return Forward(port, kQuery, TQ_GetTimerType, type);
}

KAVRA_BOOL Kavra_SetRotateAngle(int32_t port, uint32_t region, uint32_t angle) {
  return Forward(port, kControl, TQ_SetRotateAngle, region, static_cast<int32_t>(angle));
}

KAVRA_BOOL Kavra_SetColor(int32_t port, uint32_t region, int32_t brightness, int32_t contrast, int32_t saturation,
                          int32_t hue) {
  return Do(port, kControl, [&](CPortRecord& record) {
    const int32_t values[] = {brightness, contrast, saturation, hue};
    ResultCode result = TQ_OK;
    for (size_t i = 0; i < std::size(kColors); ++i)
      result |= TQ_SetVideoEffect(record.player, kColors[i], values[i], region);
    return result;
  });
}
KAVRA_BOOL Kavra_GetColor(int32_t port, uint32_t region, int32_t* brightness, int32_t* contrast, int32_t* saturation,
                          int32_t* hue) {
  return Do(port, kQuery, [&](CPortRecord& record) {
    int32_t* const values[] = {brightness, contrast, saturation, hue};
    ResultCode result = TQ_OK;
    for (size_t i = 0; i < std::size(kColors); ++i)
      result |= TQ_GetVideoEffect(record.player, kColors[i], values[i], region);
    return result;
  });
}
KAVRA_BOOL Kavra_SetImageSharpen(int32_t port, int32_t level) {
  return Forward(port, kControl, TQ_SetVideoEffect, kVideoEffectSharpness, level, kMainRegion);
}

KAVRA_BOOL Kavra_SetDisplayBuf(int32_t port, uint32_t pictures) {
  return Forward(port, kControl, TQ_SetBufferValue, kBufferVideo, pictures);
}
uint32_t Kavra_GetDisplayBuf(int32_t port) {
  return Query(port, kNoValue, [](CPortRecord& record, uint32_t* pictures) {
    return TQ_GetBufferValue(record.player, kBufferVideo, pictures);
  });
}

KAVRA_BOOL Kavra_SetOverlayMode(int32_t port, uint32_t, uint32_t) { return Do(port, kQuery, Nothing); }
KAVRA_BOOL Kavra_GetOverlayMode(int32_t port) { return Do(port, kQuery, Nothing); }
