// What the modules of a chain know of the player that owns them.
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
  Bell pump_bell;                       // there is input, a codec has finished, a queue has room
  Bell display_bell;                    // a queue has got something to show or play
  std::atomic<bool> pump_reads{false};  // it waits for neither input nor room
  Bell flow_bell;                       // motion flow: a picture has come, or the display queue has room
  std::function<void(uint32_t interval_ms)> on_frame_interval = [](uint32_t) {};  // of the pictures that are shown

  void RingAll() {
    pump_bell.Ring();
    display_bell.Ring();
    flow_bell.Ring();
  }
};

}  // namespace tessel
