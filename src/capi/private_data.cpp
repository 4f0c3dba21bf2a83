// Drawing private data, the keys that protect it, and pre-record.
#include "base/media/private_keys.h"
#include "capi/port_call.h"

using namespace tessel;

KAVRA_BOOL Kavra_RenderPrivateData(int32_t port, uint32_t types, uint32_t on) {
  return Forward(port, kControl, TQ_RenderPrivateData, types, static_cast<int32_t>(on));
}
KAVRA_BOOL Kavra_RenderPrivateDataEx(int32_t port, uint32_t type, uint32_t part, uint32_t on) {
  return Forward(port, kControl, TQ_RenderPrivateDataEx, type, part, on);
}
KAVRA_BOOL Kavra_EnableIVS(int32_t port, uint32_t on) { return Kavra_RenderPrivateData(port, KAVRA_DRAW_TEXT, on); }
KAVRA_BOOL Kavra_ClearIVS(int32_t port) {
  return Kavra_RenderPrivateData(port, KAVRA_DRAW_ANALYSIS | KAVRA_DRAW_MOTION, 0);
}
KAVRA_BOOL Kavra_EnableMD(int32_t port, uint32_t on) { return Kavra_RenderPrivateData(port, KAVRA_DRAW_MOTION, on); }
KAVRA_BOOL Kavra_SetOverlayPriInfoFlag(int32_t port, uint32_t types, uint32_t on) {
  return Forward(port, kControl, TQ_SetOverlayPriInfoFlag, types, static_cast<int32_t>(on));
}

KAVRA_BOOL Kavra_SetPrivateDataKeys(const uint8_t* watermark_key, const uint8_t* text_key) {
  SetPrivateKeys(watermark_key, text_key);
  return 1;
}

KAVRA_BOOL Kavra_SetPreRecordFlag(int32_t port, int32_t on) {
  return Forward(port, kEndThreads, TQ_SetPreRecordFlag, static_cast<uint32_t>(on));
}
