#include "core/handle/tq_effects.h"

#include "base/media/ptz_geometry.h"
#include "core/handle/handle_pool.h"

namespace tessel {
namespace {

using enum CHandleLock::Use;

template <class Operation>  // operation(renderer module)
ResultCode WithRenderer(PlayerHandle handle, CHandleLock::Use use, Operation operation) {
  return WithPlayer(handle, use, [&](CPlayer& player) { return operation(player.Modules().renderer); });
}

template <class Operation, class... Arguments>
ResultCode ChangeFisheye(PlayerHandle handle, Operation operation, Arguments... arguments) {
  return WithPlayer(handle, kActs, [&](CPlayer& player) {
    return player.ChangeFisheye([&](CRenderer& renderer) { return renderer.OnFisheye(operation, arguments...); });
  });
}

template <class Operation, class... Arguments>
ResultCode OnFisheye(PlayerHandle handle, CHandleLock::Use use, Operation operation, Arguments... arguments) {
  return WithRenderer(handle, use, [&](CRenderer& renderer) { return renderer.OnFisheye(operation, arguments...); });
}

template <class Operation, class... Arguments>
ResultCode OnEnhancement(PlayerHandle handle, CHandleLock::Use use, Operation operation, Arguments... arguments) {
  return WithRenderer(handle, use,
                      [&](CRenderer& renderer) { return renderer.OnEnhancement(operation, arguments...); });
}

}  // namespace

// ---- fisheye views

ResultCode TQ_FEC_Enable(PlayerHandle handle) {
  return WithPlayer(handle, kActs, [](CPlayer& player) { return player.ChangeFisheye(&CRenderer::FEC_Enable); });
}
ResultCode TQ_FEC_Disable(PlayerHandle handle) { return ChangeFisheye(handle, &IRenderer::FEC_Disable); }
ResultCode TQ_FEC_SetConfig(PlayerHandle handle, uint32_t configuration) {
  return ChangeFisheye(handle, &IRenderer::FEC_SetConfig, configuration);
}
ResultCode TQ_FEC_GetPort(PlayerHandle handle, uint32_t place, uint32_t correction, int32_t* sub_port) {
  return ChangeFisheye(handle, &IRenderer::FEC_GetPort, place, correction, sub_port);
}
ResultCode TQ_FEC_DelPort(PlayerHandle handle, uint32_t sub_port) {
  return ChangeFisheye(handle, &IRenderer::FEC_DelPort, sub_port);
}
ResultCode TQ_FEC_SetParam(PlayerHandle handle, uint32_t sub_port, const tagFECParam* param) {
  return ChangeFisheye(handle, &IRenderer::FEC_SetParam, sub_port, param);
}
ResultCode TQ_FEC_SetWnd(PlayerHandle handle, uint32_t sub_port, WindowHandle window) {
  return ChangeFisheye(handle, &IRenderer::FEC_SetWnd, sub_port, window);
}
ResultCode TQ_FEC_SetCallBack(PlayerHandle handle, uint32_t sub_port, KAVRA_FEC_CB function, void* user) {
  return ChangeFisheye(handle, &IRenderer::FEC_SetCallBack, sub_port, function, user);
}
ResultCode TQ_FEC_SetCurrentPTZPort(PlayerHandle handle, uint32_t sub_port) {
  return ChangeFisheye(handle, &IRenderer::FEC_SetCurrentPTZPort, sub_port);
}
ResultCode TQ_FEC_SetPTZOutLineShowMode(PlayerHandle handle, uint32_t mode) {
  return ChangeFisheye(handle, &IRenderer::FEC_SetPTZOutLineShowMode, mode);
}

ResultCode TQ_FEC_GetParam(PlayerHandle handle, uint32_t sub_port, tagFECParam* param) {
  return OnFisheye(handle, kAsks, &IRenderer::FEC_GetParam, sub_port, param);
}
ResultCode TQ_FEC_GetCurrentPTZPort(PlayerHandle handle, float x, float y, uint32_t* sub_port) {
  return OnFisheye(handle, kAsks, &IRenderer::FEC_GetCurrentPTZPort, x, y, sub_port);
}
ResultCode TQ_FEC_Scan(PlayerHandle handle, uint32_t sub_port, float step, float* x, float* y, uint32_t) {
  return OnFisheye(handle, kActs, &IRenderer::FEC_Scan, sub_port, step, x, y);
}
ResultCode TQ_GetFECCaptureData(PlayerHandle handle, uint32_t sub_port, uint32_t mode, char* buffer) {
  if (!buffer) return TQ_ERR_PARAM;
  return WithRenderer(handle, kAsks,
                      [&](CRenderer& renderer) { return renderer.GetFECCaptureData(sub_port, mode, buffer); });
}

// A drag in the view's own window is not mirrored.
ResultCode TQ_FEC_PTZ2Window(PlayerHandle handle, uint32_t sub_port, tagPTZParam point, tagPTZParam from,
                             tagPTZParam to, float* x, float* y) {
  return TQ_FEC_PTZ2WindowEx(handle, sub_port, sub_port, point, from, to, x, y);
}
ResultCode TQ_FEC_PTZ2WindowEx(PlayerHandle handle, uint32_t sub_port, uint32_t other_sub_port, tagPTZParam point,
                               tagPTZParam from, tagPTZParam to, float* x, float* y) {
  return WithRenderer(handle, kAsks, [&](CRenderer& renderer) {
    tagFECParam view = {}, other = {};
    ResultCode result = renderer.OnFisheye(&IRenderer::FEC_GetParam, sub_port, &view);
    if (result == TQ_OK) result = renderer.OnFisheye(&IRenderer::FEC_GetParam, other_sub_port, &other);
    return result == TQ_OK ? DragPosition(view, point, from, MirrorDrag(view, other, from, to), x, y) : result;
  });
}

// ---- image enhancement

ResultCode TQ_VIE_SetModuConfig(PlayerHandle handle, int32_t modules, int32_t on) {
  return WithRenderer(handle, kActs, [&](CRenderer& renderer) { return renderer.VIE_SetModuConfig(modules, on != 0); });
}
ResultCode TQ_VIE_GetModuConfig(PlayerHandle handle, int32_t* modules) {
  return OnEnhancement(handle, kAsks, &IRenderer::VIE_GetModuConfig, modules);
}
ResultCode TQ_VIE_SetRegion(PlayerHandle handle, int32_t region, _TQ_RECT_* rect) {
  return OnEnhancement(handle, kActs, &IRenderer::VIE_SetRegion, region, rect);
}
ResultCode TQ_VIE_SetParaConfig(PlayerHandle handle, const _KAVRA_VIE_DYNPARAM_* param) {
  return OnEnhancement(handle, kActs, &IRenderer::VIE_SetParaConfig, param);
}
ResultCode TQ_VIE_GetParaConfig(PlayerHandle handle, _KAVRA_VIE_DYNPARAM_* param) {
  return OnEnhancement(handle, kAsks, &IRenderer::VIE_GetParaConfig, param);
}

}  // namespace tessel
