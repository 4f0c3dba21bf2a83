// What the application has chosen for each display region: window, part of the picture, rotation and effects.
#pragma once

#include <array>
#include <cstdint>
#include <mutex>

#include "core/media/callbacks.h"
#include "core/media/media_info.h"
#include "core/media/renderer.h"

namespace tessel {

inline constexpr int32_t kNoRotation = -1;  // else a RotateAngle

struct RegionSettings {
  WindowHandle window = 0;
  bool active = false;
  int32_t rotation = kNoRotation;
  _TQ_RECT_ part;                                    // empty: the whole picture
  int32_t part_rotation = kNoRotation;               // the part's coordinates are those of a picture turned like this
  std::array<int32_t, 4> colors = {64, 64, 64, 64};  // brightness, saturation, contrast, hue: 0 to 128
  int32_t sharpness = 0;                             // up to 6
  bool expand_range = false;
  bool half_size = false;
  int32_t sync_period = 0;

  bool operator==(const RegionSettings&) const = default;
};

using AllRegions = std::array<RegionSettings, kMaxRegions>;

// Any thread may set; the display takes a copy for each picture.
class RegionTable {
 public:
  AllRegions Get() {
    std::lock_guard lock(mutex_);
    return regions_;
  }
  void Clear();

  ResultCode SetDisplayType(uint32_t type);  // before the first window
  ResultCode SetWindow(WindowHandle window, uint32_t region);
  ResultCode SetActive(uint32_t region, bool active);
  ResultCode SetPart(const _TQ_RECT_* rect, uint32_t region);
  ResultCode SetRotation(uint32_t region, int32_t code);
  ResultCode SetEffect(uint32_t effect, int32_t value, uint32_t region);

 private:
  std::mutex mutex_;  // a leaf
  AllRegions regions_;
  uint32_t display_type_ = 2;
  bool has_display_ = false;  // some region was given a window or none
};

// The part of a width x height picture that the region shows, in pixels of the turned picture. One that does not fit
// shows all of it.
_TQ_RECT_ ShownPart(const RegionSettings& settings, int32_t width, int32_t height);

}  // namespace tessel
