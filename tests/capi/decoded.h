// Collects what decode callbacks receive.
#pragma once

#include "support/recorder.h"
#include "tessel/tessel.h"

namespace tessel::test {

struct Unit {
  _KAVRA_FRAME_INFO_ info;
  int luma = 0;
  bool in_buffer = false;
};

// The user value for the decode callbacks Take and TakeWithTime.
struct Decoded : Recorder<Unit> {
  const uint8_t* buffer = nullptr;  // the buffer that was passed to Kavra_SetDecCallBackExMend

  static void Take(int32_t, const uint8_t* data, uint32_t size, const _KAVRA_FRAME_INFO_* info, void* user, uint32_t) {
    auto& decoded = *static_cast<Decoded*>(user);
    decoded.Add({*info, data[size / 3], data == decoded.buffer});
  }
  static void TakeWithTime(int32_t, const uint8_t* data, uint32_t size, const _KAVRA_FRAME_INFO_* info,
                           const _KAVRA_SYSTEM_TIME_*, void* user) {
    Take(0, data, size, info, user, 0);
  }
  size_t Count(uint32_t type) {
    size_t count = 0;
    for (const Unit& unit : Entries()) count += unit.info.type == type;
    return count;
  }
};

}  // namespace tessel::test
