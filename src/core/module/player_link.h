// The part of a player that its modules can access.
#pragma once

#include <atomic>
#include <functional>

#include "base/media/callbacks.h"
#include "base/media/settings.h"
#include "base/os/bell.h"

namespace tessel {

struct PlayerLink {
  PlayerHandle handle = nullptr;
  PlayerCallbacks callbacks;
  SharedSettings settings;
  Bell pump_bell;                       // rung when input arrives, a codec has finished or a queue has room
  Bell display_bell;                    // rung when a queue has something to show or play
  std::atomic<bool> pump_reads{false};  // true while the pump is reading and not waiting for input or for room
  Bell flow_bell;                       // rung for motion flow when a picture arrives or the display queue has room
  // Called when the interval of the shown pictures changes.
  std::function<void(uint32_t interval_ms)> on_frame_interval = [](uint32_t) {};

  void RingAll() {
    pump_bell.Ring();
    display_bell.Ring();
    flow_bell.Ring();
  }
};

}  // namespace tessel
