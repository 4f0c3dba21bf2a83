// What the application has chosen for each display region: window, part of the picture, rotation and effects.
#pragma once

#include <array>
#include <cstdint>
#include <mutex>

#include "base/media/callbacks.h"
#include "base/media/renderer.h"
#include "render/video_effects.h"

namespace tessel {

inline constexpr int32_t kNoRotation = -1;  // else a RotateAngle
bool SwapsSides(int32_t rotation);

// Pixels of a picture.
struct PicturePart {
  int32_t left = 0;
  int32_t top = 0;
  int32_t right = 0;  // behind the last column
  int32_t bottom = 0;

  int64_t Width() const { return int64_t{right} - left; }
  int64_t Height() const { return int64_t{bottom} - top; }
  bool operator==(const PicturePart&) const = default;
};

struct RegionSettings {
  bool has_display = false;  // it was given a window, be it none, or a picture
  WindowHandle window = 0;
  bool active = false;
  int32_t rotation = kNoRotation;
  PicturePart part;                     // empty: the whole picture
  int32_t part_rotation = kNoRotation;  // the part's coordinates are those of a picture turned like this
  VideoEffects effects;
  bool half_size = false;
  int32_t sync_period = 0;

  bool operator==(const RegionSettings&) const = default;
};

// Any thread may set; the display takes a copy for each picture. A region of 4 or more is TQ_ERR_PARAM.
class RegionTable {
 public:
  RegionSettings Get(uint32_t region);  // 0 to 3
  void ForgetWindows();

  ResultCode SetDisplayType(uint32_t type);  // before any region has a display
  ResultCode CreateRegionDisplay(uint32_t region);
  ResultCode SetWindow(WindowHandle window, uint32_t region);
  ResultCode SetActive(uint32_t region, bool active);
  ResultCode SetPart(const _TQ_RECT_* rect, uint32_t region);
  ResultCode SetRotation(uint32_t region, int32_t code);
  ResultCode SetEffect(uint32_t effect, int32_t value, uint32_t region);

 private:
  static constexpr uint32_t kDisplayTypes = 2;  // counted from 1; they show pictures in the same way here

  template <class Change>
  ResultCode ChangeRegion(uint32_t region, Change change);

  std::mutex mutex_;  // a leaf; guards everything below
  std::array<RegionSettings, kMaxRegions> regions_;
  uint32_t display_type_ = kDisplayTypes;
};

// The part of a width x height picture that the region shows, in pixels of the turned picture. One that
// does not fit shows all of it.
PicturePart ShownPart(const RegionSettings& settings, int32_t width, int32_t height);

}  // namespace tessel
