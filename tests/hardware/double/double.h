// What tests tell and ask the double of libtarnel.so, through its one extra export.
#pragma once

#include <atomic>
#include <cstdint>

#include "platform/hardware_decoder.h"

namespace tessel::test {

struct HardwareDouble {
  static constexpr int kNever = -1, kForEver = -1;
  static constexpr int kFailure = 3;  // a result

  // Orders.
  std::atomic<bool> capable = true;
  std::atomic<bool> creates = true;
  std::atomic<int> busy = 0;           // so many calls are turned away
  std::atomic<int> busy_each = 0;      // and so many after each picture
  std::atomic<int> upset_at = kNever;  // with so many pictures decoded, the next unit gets `upset`, once
  std::atomic<int> upset = kTnlNeedsReset;
  std::atomic<int> unreadable = kNever;  // the picture of this number cannot be locked

  // Counts.
  std::atomic<int> created = 0;
  std::atomic<int> handles = 0;  // alive
  std::atomic<int> lent = 0;
  std::atomic<int> pictures = 0;
  std::atomic<int> turned_away = 0;
  std::atomic<int> resets = 0;
  std::atomic<int> locks = 0;
  std::atomic<uintptr_t> window = 0;
  // A surface returned twice, while it is locked or after its handle's end, or read after its return; a unit for a
  // handle that has failed.
  std::atomic<int> misuses = 0;
};

TNL_API HardwareDouble* TNL_GetDouble();

}  // namespace tessel::test
