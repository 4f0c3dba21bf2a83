// The effects of a video renderer that have settings of their own: fisheye views and image enhancement.
#pragma once

#include <cstdint>

#include "base/media/region_settings.h"  // for WindowHandle
#include "base/os/result_code.h"
#include "tessel/tessel.h"

namespace tessel {

class IFisheye {
 public:
  virtual ~IFisheye() = default;

  // The following functions change views or how they are drawn. The caller must hold the display's turn.
  virtual ResultCode Enable() = 0;
  virtual ResultCode Disable() = 0;
  virtual ResultCode SetConfig(uint32_t sub_mode) = 0;
  virtual ResultCode GetPort(uint32_t place, uint32_t correction, int32_t* sub_port) = 0;
  virtual ResultCode DelPort(uint32_t sub_port) = 0;
  virtual ResultCode SetParam(uint32_t sub_port, const tagFECParam* param) = 0;
  virtual ResultCode SetWnd(uint32_t sub_port, WindowHandle window) = 0;
  virtual ResultCode SetCallBack(uint32_t sub_port, KAVRA_FEC_CB function, void* user) = 0;
  virtual ResultCode SetCurrentPTZPort(uint32_t sub_port) = 0;
  virtual ResultCode SetPTZOutLineShowMode(uint32_t mode) = 0;

  // The following functions are thread-safe.
  virtual ResultCode GetParam(uint32_t sub_port, tagFECParam* param) = 0;
  virtual ResultCode GetCurrentPTZPort(float x, float y, uint32_t* sub_port) = 0;
  virtual ResultCode Scan(uint32_t sub_port, float step, float* x, float* y) = 0;
  virtual ResultCode Capture(uint32_t sub_port, uint32_t mode, char* buffer) = 0;
};

// Improves pictures before they are shown. Thread-safe.
class IEnhancement {
 public:
  virtual ~IEnhancement() = default;

  virtual ResultCode SetModuConfig(int32_t modules, bool on) = 0;
  virtual ResultCode GetModuConfig(int32_t* modules) = 0;
  // Sets the part of the picture to enhance, or the whole picture if `rect` is null. Rounds the edges in `rect` down to
  // even numbers. Refuses sizes that are then not allowed (see Kavra_VIE_SetRegion).
  virtual ResultCode SetRegion(int32_t region, _TQ_RECT_* rect) = 0;
  virtual ResultCode SetParaConfig(const _KAVRA_VIE_DYNPARAM_* param) = 0;
  virtual ResultCode GetParaConfig(_KAVRA_VIE_DYNPARAM_* param) = 0;
};

}  // namespace tessel
