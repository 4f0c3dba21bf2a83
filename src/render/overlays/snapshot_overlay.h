// Draws the thermal rules into snapshots, with the library that lies beside ours.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>

#include "base/media/picture_colours.h"
#include "base/media/private_info.h"
#include "base/os/result_code.h"

namespace tessel {

struct PixmendEntries;

// Any thread.
class SnapshotOverlay {
 public:
  // Each call replaces the one before. TQ_ERR_NOT_SUPPORTED for unknown flags and without the library.
  ResultCode SetOverlayPriInfoFlag(uint32_t flags, bool on);
  void Allow(bool on);  // the switch of the thermal rules, which for snapshots is on at first
  void SetRules(std::shared_ptr<const PrivateInfoRecord::Thermal> rules);  // of the picture shown last

  // Throws when memory runs out.
  void DrawOverlayIntoPicture(uint8_t* picture, uint32_t width, uint32_t height, PictureColours colours);

 private:
  std::mutex mutex_;  // a leaf; guards everything below
  bool allowed_ = true;
  std::shared_ptr<const PixmendEntries> library_;  // while the application wants the drawing
  std::shared_ptr<const PrivateInfoRecord::Thermal> rules_;
};

}  // namespace tessel
