#include "core/handle/tq_effects.h"

#include "core/handle/handle_pool.h"

namespace tessel {
namespace {

ResultCode NotYet(PlayerHandle handle) { return IsValidHandle(handle) ? TQ_ERR_NOT_SUPPORTED : TQ_ERR_HANDLE; }

}  // namespace

ResultCode TQ_FEC_Enable(PlayerHandle handle) { return NotYet(handle); }
ResultCode TQ_FEC_Disable(PlayerHandle handle) { return NotYet(handle); }
ResultCode TQ_FEC_SetConfig(PlayerHandle handle, uint32_t) { return NotYet(handle); }
ResultCode TQ_FEC_GetPort(PlayerHandle handle, uint32_t, uint32_t, int32_t*) { return NotYet(handle); }
ResultCode TQ_FEC_DelPort(PlayerHandle handle, uint32_t) { return NotYet(handle); }
ResultCode TQ_FEC_SetParam(PlayerHandle handle, uint32_t, const tagFECParam*) { return NotYet(handle); }
ResultCode TQ_FEC_GetParam(PlayerHandle handle, uint32_t, tagFECParam*) { return NotYet(handle); }
ResultCode TQ_FEC_SetWnd(PlayerHandle handle, uint32_t, WindowHandle) { return NotYet(handle); }
ResultCode TQ_FEC_SetCallBack(PlayerHandle handle, uint32_t, KAVRA_FEC_CB, void*) { return NotYet(handle); }
ResultCode TQ_FEC_GetCurrentPTZPort(PlayerHandle handle, float, float, uint32_t*) { return NotYet(handle); }
ResultCode TQ_FEC_SetCurrentPTZPort(PlayerHandle handle, uint32_t) { return NotYet(handle); }
ResultCode TQ_FEC_SetPTZOutLineShowMode(PlayerHandle handle, uint32_t) { return NotYet(handle); }
ResultCode TQ_GetFECCaptureData(PlayerHandle handle, uint32_t, uint32_t, char* buffer) {
  return buffer ? NotYet(handle) : TQ_ERR_PARAM;
}
ResultCode TQ_FEC_Scan(PlayerHandle handle, uint32_t, float, float*, float*, uint32_t) { return NotYet(handle); }
ResultCode TQ_FEC_PTZ2Window(PlayerHandle handle, uint32_t, tagPTZParam, tagPTZParam, tagPTZParam, float*, float*) {
  return NotYet(handle);
}
ResultCode TQ_FEC_PTZ2WindowEx(PlayerHandle handle, uint32_t, uint32_t, tagPTZParam, tagPTZParam, tagPTZParam, float*,
                               float*) {
  return NotYet(handle);
}

ResultCode TQ_VIE_SetModuConfig(PlayerHandle handle, int32_t, int32_t) { return NotYet(handle); }
ResultCode TQ_VIE_GetModuConfig(PlayerHandle handle, int32_t*) { return NotYet(handle); }
ResultCode TQ_VIE_SetRegion(PlayerHandle handle, int32_t, const _TQ_RECT_*) { return NotYet(handle); }
ResultCode TQ_VIE_SetParaConfig(PlayerHandle handle, const _KAVRA_VIE_DYNPARAM_*) { return NotYet(handle); }
ResultCode TQ_VIE_GetParaConfig(PlayerHandle handle, _KAVRA_VIE_DYNPARAM_*) { return NotYet(handle); }

}  // namespace tessel
