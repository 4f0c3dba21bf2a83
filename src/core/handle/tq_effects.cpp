#include "core/handle/tq_effects.h"

#include "base/media/ptz_geometry.h"
#include "core/handle/handle_pool.h"

namespace tessel {
namespace {

using enum CHandleLock::Use;

// Calls an operation of the renderer's fisheye views. Fails if there is no video renderer, which owns them.
template <class Operation, class... Arguments>
ResultCode OnFisheye(CRenderer& renderer, Operation operation, Arguments... arguments) {
  const std::shared_ptr<IFisheye> fisheye = renderer.GetFisheye();
  return fisheye ? (fisheye.get()->*operation)(arguments...) : TQ_ERR_FEC_NOT_ENABLED;
}

template <class Operation, class... Arguments>
ResultCode ChangeFisheye(PlayerHandle handle, Operation operation, Arguments... arguments) {
  return WithPlayer(handle, kControl, [&](CPlayer& player) {
    return player.ChangeFisheye([&](CRenderer& renderer) { return OnFisheye(renderer, operation, arguments...); });
  });
}

template <class Operation, class... Arguments>
ResultCode AskFisheye(PlayerHandle handle, CHandleLock::Use use, Operation operation, Arguments... arguments) {
  return WithPlayer(handle, use,
                    [&](CPlayer& player) { return OnFisheye(player.Modules().renderer, operation, arguments...); });
}

template <class Operation, class... Arguments>
ResultCode OnEnhancement(PlayerHandle handle, CHandleLock::Use use, Operation operation, Arguments... arguments) {
  return WithPlayer(handle, use, [&](CPlayer& player) {
    const std::shared_ptr<IEnhancement> enhancement = player.Modules().renderer.GetEnhancement();
    return enhancement ? (enhancement.get()->*operation)(arguments...) : TQ_ERR_ORDER;
  });
}

}  // namespace

// --- Fisheye views ---

ResultCode TQ_FEC_Enable(PlayerHandle handle) {
  return WithPlayer(handle, kControl, [](CPlayer& player) { return player.ChangeFisheye(&CRenderer::EnableFisheye); });
}
ResultCode TQ_FEC_Disable(PlayerHandle handle) { return ChangeFisheye(handle, &IFisheye::Disable); }
ResultCode TQ_FEC_SetConfig(PlayerHandle handle, uint32_t configuration) {
  return ChangeFisheye(handle, &IFisheye::SetConfig, configuration);
}
ResultCode TQ_FEC_GetPort(PlayerHandle handle, uint32_t place, uint32_t correction, int32_t* sub_port) {
  return ChangeFisheye(handle, &IFisheye::GetPort, place, correction, sub_port);
}
ResultCode TQ_FEC_DelPort(PlayerHandle handle, uint32_t sub_port) {
  return ChangeFisheye(handle, &IFisheye::DelPort, sub_port);
}
ResultCode TQ_FEC_SetParam(PlayerHandle handle, uint32_t sub_port, const tagFECParam* param) {
  return ChangeFisheye(handle, &IFisheye::SetParam, sub_port, param);
}
ResultCode TQ_FEC_SetWnd(PlayerHandle handle, uint32_t sub_port, WindowHandle window) {
  return ChangeFisheye(handle, &IFisheye::SetWnd, sub_port, window);
}
ResultCode TQ_FEC_SetCallBack(PlayerHandle handle, uint32_t sub_port, KAVRA_FEC_CB function, void* user) {
  return ChangeFisheye(handle, &IFisheye::SetCallBack, sub_port, function, user);
}
ResultCode TQ_FEC_SetCurrentPTZPort(PlayerHandle handle, uint32_t sub_port) {
  return ChangeFisheye(handle, &IFisheye::SetCurrentPTZPort, sub_port);
}
ResultCode TQ_FEC_SetPTZOutLineShowMode(PlayerHandle handle, uint32_t mode) {
  return ChangeFisheye(handle, &IFisheye::SetPTZOutLineShowMode, mode);
}

ResultCode TQ_FEC_GetParam(PlayerHandle handle, uint32_t sub_port, tagFECParam* param) {
  return AskFisheye(handle, kQuery, &IFisheye::GetParam, sub_port, param);
}
ResultCode TQ_FEC_GetCurrentPTZPort(PlayerHandle handle, float x, float y, uint32_t* sub_port) {
  return AskFisheye(handle, kQuery, &IFisheye::GetCurrentPTZPort, x, y, sub_port);
}
ResultCode TQ_FEC_Scan(PlayerHandle handle, uint32_t sub_port, float step, float* x, float* y, uint32_t) {
  return AskFisheye(handle, kControl, &IFisheye::Scan, sub_port, step, x, y);
}
ResultCode TQ_GetFECCaptureData(PlayerHandle handle, uint32_t sub_port, uint32_t mode, char* buffer) {
  if (!buffer) return TQ_ERR_PARAM;
  return WithPlayer(handle, kQuery, [&](CPlayer& player) {
    const std::shared_ptr<IFisheye> fisheye = player.Modules().renderer.GetFisheye();
    return fisheye ? fisheye->Capture(sub_port, mode, buffer) : TQ_ERR_ORDER;
  });
}

// Handles a drag in the view's own window, whose coordinates need no conversion.
ResultCode TQ_FEC_PTZ2Window(PlayerHandle handle, uint32_t sub_port, tagPTZParam point, tagPTZParam from,
                             tagPTZParam to, float* x, float* y) {
  return TQ_FEC_PTZ2WindowEx(handle, sub_port, sub_port, point, from, to, x, y);
}
ResultCode TQ_FEC_PTZ2WindowEx(PlayerHandle handle, uint32_t sub_port, uint32_t other_sub_port, tagPTZParam point,
                               tagPTZParam from, tagPTZParam to, float* x, float* y) {
  tagFECParam view = {}, other = {};
  ResultCode result = TQ_FEC_GetParam(handle, sub_port, &view);
  if (result == TQ_OK) result = TQ_FEC_GetParam(handle, other_sub_port, &other);
  return result == TQ_OK ? DragPosition(view, point, from, MirrorDrag(view, other, from, to), x, y) : result;
}

// --- Image enhancement ---

ResultCode TQ_VIE_SetModuConfig(PlayerHandle handle, int32_t modules, int32_t on) {
  return WithPlayer(handle, kControl,
                    [&](CPlayer& player) { return player.Modules().renderer.SetEnhancement(modules, on != 0); });
}
ResultCode TQ_VIE_GetModuConfig(PlayerHandle handle, int32_t* modules) {
  return OnEnhancement(handle, kQuery, &IEnhancement::GetModuConfig, modules);
}
ResultCode TQ_VIE_SetRegion(PlayerHandle handle, int32_t region, _TQ_RECT_* rect) {
  return OnEnhancement(handle, kControl, &IEnhancement::SetRegion, region, rect);
}
ResultCode TQ_VIE_SetParaConfig(PlayerHandle handle, const _KAVRA_VIE_DYNPARAM_* param) {
  return OnEnhancement(handle, kControl, &IEnhancement::SetParaConfig, param);
}
ResultCode TQ_VIE_GetParaConfig(PlayerHandle handle, _KAVRA_VIE_DYNPARAM_* param) {
  return OnEnhancement(handle, kQuery, &IEnhancement::GetParaConfig, param);
}

}  // namespace tessel
