// Fisheye views and image enhancement.
#include "capi/port_call.h"
#include "core/handle/tq_effects.h"

using namespace tessel;

KAVRA_BOOL Kavra_FEC_Enable(int32_t port) { return Forward(port, kControl, TQ_FEC_Enable); }
KAVRA_BOOL Kavra_FEC_Disable(int32_t port) { return Forward(port, kControl, TQ_FEC_Disable); }
KAVRA_BOOL Kavra_FEC_SetConfig(int32_t port, uint32_t configuration) {
  return Forward(port, kControl, TQ_FEC_SetConfig, configuration);
}
KAVRA_BOOL Kavra_FEC_GetPort(int32_t port, int32_t* sub_port, uint32_t place, uint32_t correction) {
  return Forward(port, kControl, TQ_FEC_GetPort, place, correction, sub_port);
}
KAVRA_BOOL Kavra_FEC_DelPort(int32_t port, uint32_t sub_port) {
  return Forward(port, kControl, TQ_FEC_DelPort, sub_port);
}
KAVRA_BOOL Kavra_FEC_SetParam(int32_t port, uint32_t sub_port, const tagFECParam* param) {
  return Forward(port, kControl, TQ_FEC_SetParam, sub_port, param);
}
KAVRA_BOOL Kavra_FEC_GetParam(int32_t port, uint32_t sub_port, tagFECParam* param) {
  return Forward(port, kQuery, TQ_FEC_GetParam, sub_port, param);
}
KAVRA_BOOL Kavra_FEC_SetWnd(int32_t port, uint32_t sub_port, uintptr_t window) {
  return Forward(port, kControl, TQ_FEC_SetWnd, sub_port, window);
}
KAVRA_BOOL Kavra_FEC_SetCallBack(int32_t port, uint32_t sub_port, KAVRA_FEC_CB function, void* user) {
  return Forward(port, kRegister, TQ_FEC_SetCallBack, sub_port, function, user);
}
KAVRA_BOOL Kavra_FEC_Capture(int32_t port, uint32_t sub_port, uint32_t mode, char* buffer) {
  return Forward(port, kQuery, TQ_GetFECCaptureData, sub_port, mode, buffer);
}
KAVRA_BOOL Kavra_FEC_GetCurrentPTZPort(int32_t port, float x, float y, uint32_t* sub_port) {
  return Forward(port, kQuery, TQ_FEC_GetCurrentPTZPort, x, y, sub_port);
}
KAVRA_BOOL Kavra_FEC_SetCurrentPTZPort(int32_t port, uint32_t sub_port) {
  return Forward(port, kControl, TQ_FEC_SetCurrentPTZPort, sub_port);
}
KAVRA_BOOL Kavra_FEC_SetPTZOutLineShowMode(int32_t port, uint32_t mode) {
  return Forward(port, kControl, TQ_FEC_SetPTZOutLineShowMode, mode);
}
KAVRA_BOOL Kavra_FEC_PTZ2Window(int32_t port, uint32_t sub_port, tagPTZParam point, tagPTZParam from, tagPTZParam to,
                                float* x, float* y) {
  return Forward(port, kQuery, TQ_FEC_PTZ2Window, sub_port, point, from, to, x, y);
}
KAVRA_BOOL Kavra_FEC_PTZ2WindowEx(int32_t port, uint32_t sub_port, uint32_t other_sub_port, tagPTZParam point,
                                  tagPTZParam from, tagPTZParam to, float* x, float* y) {
  return Forward(port, kQuery, TQ_FEC_PTZ2WindowEx, sub_port, other_sub_port, point, from, to, x, y);
}
KAVRA_BOOL Kavra_FEC_Scan(int32_t port, uint32_t sub_port, float step, float* x, float* y, uint32_t place) {
  return Forward(port, kControl, TQ_FEC_Scan, sub_port, step, x, y, place);
}

KAVRA_BOOL Kavra_VIE_SetModuConfig(int32_t port, int32_t modules, int32_t on) {
  return Forward(port, kControl, TQ_VIE_SetModuConfig, modules, on);
}
KAVRA_BOOL Kavra_VIE_GetModuConfig(int32_t port, int32_t* modules) {
  return Forward(port, kQuery, TQ_VIE_GetModuConfig, modules);
}
KAVRA_BOOL Kavra_VIE_SetRegion(int32_t port, int32_t region, _TQ_RECT_* rect) {
  return Forward(port, kControl, TQ_VIE_SetRegion, region, rect);
}
KAVRA_BOOL Kavra_VIE_SetParaConfig(int32_t port, const _KAVRA_VIE_DYNPARAM_* param) {
  return Forward(port, kControl, TQ_VIE_SetParaConfig, param);
}
KAVRA_BOOL Kavra_VIE_GetParaConfig(int32_t port, _KAVRA_VIE_DYNPARAM_* param) {
  return Forward(port, kQuery, TQ_VIE_GetParaConfig, param);
}
