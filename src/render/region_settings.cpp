#include "render/region_settings.h"

#include <utility>

#include "picture/rotate.h"

namespace tessel {
namespace {

constexpr int32_t kSmallestPart = 16;

enum Effect : uint32_t {
  kColors = 0,  // to 3
  kSharpness = 4,
  kHalfSize = 5,
  kExpandRange = 6,
  kSyncPeriod = 7,
};

bool Swaps(int32_t rotation) { return rotation == kRotateLeft || rotation == kRotateRight; }

int32_t Opposite(int32_t rotation) {
  if (rotation == kRotateLeft) return kRotateRight;
  return rotation == kRotateRight ? int32_t{kRotateLeft} : rotation;
}

// Where `part` of a width x height picture lies after the picture was turned.
_TQ_RECT_ TurnRect(const _TQ_RECT_& part, int32_t rotation, int32_t width, int32_t height) {
  switch (rotation) {
    case kRotateLeft:
      return {part.top, width - part.right, part.bottom, width - part.left};
    case kRotateRight:
      return {height - part.bottom, part.left, height - part.top, part.right};
    case kRotateHalf:
      return {width - part.right, height - part.bottom, width - part.left, height - part.top};
    default:
      return part;
  }
}

}  // namespace

void RegionTable::Clear() {
  std::lock_guard lock(mutex_);
  regions_ = {};
}

ResultCode RegionTable::SetDisplayType(uint32_t type) {
  std::lock_guard lock(mutex_);
  if (has_display_) return TQ_ERR_ORDER;
  display_type_ = type;
  return TQ_OK;
}

ResultCode RegionTable::SetWindow(WindowHandle window, uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  if (display_type_ != 1 && display_type_ != 2) return TQ_ERR_NOT_SUPPORTED;
  has_display_ = true;
  regions_[region].window = window;
  if (window == 0) regions_[region].active = false;
  return TQ_OK;
}

ResultCode RegionTable::SetActive(uint32_t region, bool active) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  regions_[region].active = active;
  return TQ_OK;
}

ResultCode RegionTable::SetPart(const _TQ_RECT_* rect, uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  const _TQ_RECT_ part = rect ? *rect : _TQ_RECT_{};
  if (rect && (int64_t{part.right} - part.left < kSmallestPart || int64_t{part.bottom} - part.top < kSmallestPart)) {
    return TQ_ERR_PARAM;
  }
  std::lock_guard lock(mutex_);
  RegionSettings& settings = regions_[region];
  if (settings.part == part) return TQ_OK;  // also set again with each new window: it keeps its meaning
  settings.part = part;
  settings.part_rotation = settings.rotation;
  return TQ_OK;
}

ResultCode RegionTable::SetRotation(uint32_t region, int32_t code) {
  if (region >= kMaxRegions || code < kNoRotation || code > static_cast<int32_t>(kRotateHalf)) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  regions_[region].rotation = code;
  return TQ_OK;
}

ResultCode RegionTable::SetEffect(uint32_t effect, int32_t value, uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  RegionSettings& settings = regions_[region];
  if ((effect == kHalfSize || effect == kSyncPeriod) && settings.window == 0) return TQ_ERR_ORDER;
  switch (effect) {
    case kSharpness:
      settings.sharpness = value >= 0 && value < 7 ? value : 0;
      return TQ_OK;
    case kHalfSize:
      settings.half_size = value > 1;
      return TQ_OK;
    case kExpandRange:
      settings.expand_range = value != 0;
      return TQ_OK;
    case kSyncPeriod:
      settings.sync_period = value;
      return TQ_OK;
    default:
      if (effect >= settings.colors.size()) return TQ_ERR_NOT_SUPPORTED;
      settings.colors[effect] = value;
      return TQ_OK;
  }
}

_TQ_RECT_ ShownPart(const RegionSettings& settings, int32_t width, int32_t height) {
  // Back into the decoded picture, then forward with it: a part that was chosen before the picture was turned shows the
  // same things afterwards.
  int32_t from_width = width, from_height = height;
  if (Swaps(settings.part_rotation)) std::swap(from_width, from_height);
  _TQ_RECT_ part = settings.part;
  const _TQ_RECT_ whole = Swaps(settings.rotation) ? _TQ_RECT_{0, 0, height, width} : _TQ_RECT_{0, 0, width, height};
  const bool fits = part.left >= 0 && part.top >= 0 && part.right <= from_width && part.bottom <= from_height &&
                    part.right - part.left >= kSmallestPart && part.bottom - part.top >= kSmallestPart;
  if (!fits) return whole;
  part = TurnRect(part, Opposite(settings.part_rotation), from_width, from_height);
  return TurnRect(part, settings.rotation, width, height);
}

}  // namespace tessel
