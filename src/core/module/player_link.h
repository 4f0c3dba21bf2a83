// What the modules of a chain know of the player that owns them.
#pragma once

#include <functional>

#include "core/media/callbacks.h"
#include "core/os/bell.h"

namespace tessel {

struct PlayerLink {
  PlayerHandle handle = nullptr;
  PlayerCallbacks callbacks;
  Bell bell;
  std::function<void(uint32_t interval_ms)> on_frame_interval = [](uint32_t) {};  // of the display, in timer mode
};

}  // namespace tessel
