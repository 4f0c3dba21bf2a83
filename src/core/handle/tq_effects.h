// The internal interface to fisheye views and image enhancement. It uses the structures of tessel.h.
#pragma once

#include "core/handle/tq.h"
#include "tessel/tessel.h"

namespace tessel {

// Fisheye views. Sub-ports are numbered from 1 to 31.
TQ_API ResultCode TQ_FEC_Enable(PlayerHandle handle);
TQ_API ResultCode TQ_FEC_Disable(PlayerHandle handle);
TQ_API ResultCode TQ_FEC_SetConfig(PlayerHandle handle, uint32_t configuration);
TQ_API ResultCode TQ_FEC_GetPort(PlayerHandle handle, uint32_t place, uint32_t correction, int32_t* sub_port);
TQ_API ResultCode TQ_FEC_DelPort(PlayerHandle handle, uint32_t sub_port);
TQ_API ResultCode TQ_FEC_SetParam(PlayerHandle handle, uint32_t sub_port, const tagFECParam* param);
TQ_API ResultCode TQ_FEC_GetParam(PlayerHandle handle, uint32_t sub_port, tagFECParam* param);
TQ_API ResultCode TQ_FEC_SetWnd(PlayerHandle handle, uint32_t sub_port, WindowHandle window);
TQ_API ResultCode TQ_FEC_SetCallBack(PlayerHandle handle, uint32_t sub_port, KAVRA_FEC_CB function, void* user);
TQ_API ResultCode TQ_FEC_GetCurrentPTZPort(PlayerHandle handle, float x, float y, uint32_t* sub_port);
TQ_API ResultCode TQ_FEC_SetCurrentPTZPort(PlayerHandle handle, uint32_t sub_port);
TQ_API ResultCode TQ_FEC_SetPTZOutLineShowMode(PlayerHandle handle, uint32_t mode);
TQ_API ResultCode TQ_GetFECCaptureData(PlayerHandle handle, uint32_t sub_port, uint32_t mode, char* buffer);
TQ_API ResultCode TQ_FEC_Scan(PlayerHandle handle, uint32_t sub_port, float step, float* x, float* y, uint32_t place);
TQ_API ResultCode TQ_FEC_PTZ2Window(PlayerHandle handle, uint32_t sub_port, tagPTZParam point, tagPTZParam from,
                                    tagPTZParam to, float* x, float* y);
TQ_API ResultCode TQ_FEC_PTZ2WindowEx(PlayerHandle handle, uint32_t sub_port, uint32_t other_sub_port,
                                      tagPTZParam point, tagPTZParam from, tagPTZParam to, float* x, float* y);

// Image enhancement. `modules` is a mask of eight bits, one for each module.
TQ_API ResultCode TQ_VIE_SetModuConfig(PlayerHandle handle, int32_t modules, int32_t on);
TQ_API ResultCode TQ_VIE_GetModuConfig(PlayerHandle handle, int32_t* modules);
TQ_API ResultCode TQ_VIE_SetRegion(PlayerHandle handle, int32_t region, _TQ_RECT_* rect);
TQ_API ResultCode TQ_VIE_SetParaConfig(PlayerHandle handle, const _KAVRA_VIE_DYNPARAM_* param);
TQ_API ResultCode TQ_VIE_GetParaConfig(PlayerHandle handle, _KAVRA_VIE_DYNPARAM_* param);

}  // namespace tessel
