// Replaces the player around a renderer. Also has functions for tests that look at windows.
#pragma once

#include <cstdint>
#include <vector>

#include "base/media/renderer.h"
#include "platform/test_pictures.h"
#include "platform/x_server.h"
#include "support/module_stand_in.h"

namespace tessel::test {

// Waits until the display server has processed all requests of the renderers, and all its events for windows have
// arrived.
inline void AwaitServer() { QueryWindow(/*no window*/ 1, /*waits=*/true); }

// Paints again if the server was too busy to answer in time, because it may then have missed the picture. XServer
// reports such a delay as a change of windows.
template <class Paint>
ResultCode PaintReliably(Paint paint) {
  for (;;) {
    AwaitServer();
    const auto before = XServer::LastChange();
    const ResultCode result = paint();
    AwaitServer();
    if (XServer::LastChange() == before) return result;
  }
}

// Repaints a region. Only for tests with Xvfb, because this would otherwise connect to the desktop.
inline ResultCode Refresh(IRenderer& renderer, uint32_t region) {
  return PaintReliably([&] {
    const ResultCode result = renderer.Invalidate(region);
    return result == TQ_OK ? renderer.Repaint() : result;
  });
}

class PlayerStandIn : public ModuleStandIn {
 public:
  ResultCode Deliver(uint32_t, const uint8_t*, uint32_t, const UnitInfo&) override { return TQ_ERR_ORDER; }
  void OnFrameInterval(uint32_t interval_ms) override { intervals.push_back(interval_ms); }

  // Calls a setter of a region, as the renderer's module does.
  template <class... Parameters, class... Arguments>
  ResultCode SetRegion(uint32_t region, ResultCode (RegionSettings::*setter)(Parameters...), Arguments... arguments) {
    return settings.Change([&](PlayerSettings& all) { return (all.regions[region].*setter)(arguments...); });
  }
  void SetWindow(uint32_t region, WindowHandle window) {
    settings.Change([=](PlayerSettings& all) {
      all.regions[region].in_use = true;
      all.regions[region].window = window;
    });
  }

  std::vector<uint32_t> intervals;
};

// Describes a picture. The pictures are 40 ms apart, and their device counts them from 100.
inline DecodedFrameRecord RecordOf(uint32_t width, uint32_t height, uint32_t number) {
  DecodedFrameRecord record;
  record.width = width;
  record.height = height;
  record.frame_number = number;
  record.absolute_frame_number = number + 100;
  record.stamp_ms = number * 40;
  record.frame_rate = 25;
  return record;
}

}  // namespace tessel::test
