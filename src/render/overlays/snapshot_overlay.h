// Draws thermal rules into the snapshots of Kavra_GetBMP and Kavra_GetJPEG, using libpixmend.so from the folder of this
// library.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>

#include "base/media/picture_colours.h"
#include "base/media/private_info.h"
#include "base/os/result_code.h"

namespace tessel {

struct PixmendEntries;

// All functions are thread-safe.
class SnapshotOverlay {
 public:
  // Selects the overlays for snapshots, replacing the previous selection. Only kOverlayThermal has an effect. Returns
  // TQ_ERR_NOT_SUPPORTED for unknown flags, or if the library is missing.
  ResultCode SetOverlayPriInfoFlag(uint32_t flags, bool on);
  // Sets whether Kavra_RenderPrivateData allows thermal rules. By default it does.
  void Allow(bool on);
  // Sets the thermal rules of the last picture shown.
  void SetRules(std::shared_ptr<const KAVRA_THERMAL> rules);

  // Throws std::bad_alloc if memory runs out.
  void DrawOverlayIntoPicture(uint8_t* picture, uint32_t width, uint32_t height, PictureColours colours);

 private:
  std::mutex mutex_;  // a leaf lock; guards all members below
  bool allowed_ = true;
  std::shared_ptr<const PixmendEntries> library_;  // null unless the application wants thermal rules
  std::shared_ptr<const KAVRA_THERMAL> rules_;
};

}  // namespace tessel
