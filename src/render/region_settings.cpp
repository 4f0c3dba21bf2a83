#include "render/region_settings.h"

#include <algorithm>

#include "picture/rotate.h"

namespace tessel {
namespace {

constexpr int32_t kSmallestPart = 16;

bool IsLargeEnough(const PicturePart& part) { return part.Width() >= kSmallestPart && part.Height() >= kSmallestPart; }

// Where `part` of a width x height picture lies after the picture was turned.
PicturePart TurnPart(const PicturePart& part, int32_t rotation, int32_t width, int32_t height) {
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

// The way back: where `part` of the turned picture lies in the decoded one of width x height.
PicturePart RotateRegionRect(const PicturePart& part, int32_t rotation, int32_t width, int32_t height) {
  if (!SwapsSides(rotation)) return TurnPart(part, rotation, width, height);
  return TurnPart(part, rotation == kRotateLeft ? kRotateRight : kRotateLeft, height, width);
}

}  // namespace

bool SwapsSides(int32_t rotation) { return rotation == kRotateLeft || rotation == kRotateRight; }

template <class Change>
ResultCode RegionTable::ChangeRegion(uint32_t region, Change change) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  return change(regions_[region]);
}

RegionSettings RegionTable::Get(uint32_t region) {
  std::lock_guard lock(mutex_);
  return regions_[region];
}

void RegionTable::ForgetWindows() {
  std::lock_guard lock(mutex_);
  for (RegionSettings& settings : regions_) settings.window = 0;
}

ResultCode RegionTable::SetDisplayType(uint32_t type) {
  std::lock_guard lock(mutex_);
  if (std::ranges::any_of(regions_, &RegionSettings::has_display)) return TQ_ERR_ORDER;
  display_type_ = type;
  return TQ_OK;
}

ResultCode RegionTable::CreateRegionDisplay(uint32_t region) {
  return ChangeRegion(region, [this](RegionSettings& settings) {
    if (display_type_ < 1 || display_type_ > kDisplayTypes) return TQ_ERR_NOT_SUPPORTED;
    settings.has_display = true;
    return TQ_OK;
  });
}

ResultCode RegionTable::SetWindow(WindowHandle window, uint32_t region) {
  ChangeRegion(region, [&](RegionSettings& settings) {
    settings.window = window;
    if (window == 0) settings.active = false;
    return TQ_OK;
  });
  return CreateRegionDisplay(region);
}

ResultCode RegionTable::SetActive(uint32_t region, bool active) {
  return ChangeRegion(region, [&](RegionSettings& settings) {
    settings.active = active;
    return TQ_OK;
  });
}

// Kept as it was given: the size of the picture that it has to be turned in may not be known yet.
ResultCode RegionTable::SetPart(const _TQ_RECT_* rect, uint32_t region) {
  const PicturePart part = rect ? PicturePart{rect->left, rect->top, rect->right, rect->bottom} : PicturePart();
  if (rect && !IsLargeEnough(part)) return TQ_ERR_PARAM;
  return ChangeRegion(region, [&](RegionSettings& settings) {
    settings.part = part;
    settings.part_rotation = settings.rotation;
    return TQ_OK;
  });
}

ResultCode RegionTable::SetRotation(uint32_t region, int32_t code) {
  if (code < kNoRotation || code > static_cast<int32_t>(kRotateHalf)) return TQ_ERR_PARAM;
  return ChangeRegion(region, [&](RegionSettings& settings) {
    settings.rotation = code;
    return TQ_OK;
  });
}

ResultCode RegionTable::SetEffect(uint32_t effect, int32_t value, uint32_t region) {
  return ChangeRegion(region, [&](RegionSettings& settings) {
    if ((effect == kVideoEffectScaling || effect == kVideoEffectVerticalSync) && settings.window == 0)
      return TQ_ERR_ORDER;
    switch (effect) {
      case kVideoEffectSharpness:
        settings.effects.sharpness = value >= 0 && value <= VideoEffects::kSharpest ? value : 0;
        return TQ_OK;
      case kVideoEffectScaling:
        settings.half_size = static_cast<uint32_t>(value) > 1;
        return TQ_OK;
      case kVideoEffectExpandRange:
        settings.effects.expand_range = value != 0;
        return TQ_OK;
      case kVideoEffectVerticalSync:
        settings.sync_period = value;
        return TQ_OK;
      default:
        if (effect > kVideoEffectHue) return TQ_ERR_NOT_SUPPORTED;
        settings.effects.colors[effect] = value;
        return TQ_OK;
    }
  });
}

// Back into the decoded picture, then forward with it: a part that was chosen before the picture was turned shows the
// same things afterwards.
PicturePart ShownPart(const RegionSettings& settings, int32_t width, int32_t height) {
  const PicturePart whole = {0, 0, width, height};
  const PicturePart& part = settings.part;
  const PicturePart limits = TurnPart(whole, settings.part_rotation, width, height);
  const bool fits = IsLargeEnough(part) && part.left >= 0 && part.top >= 0 && part.right <= limits.right &&
                    part.bottom <= limits.bottom;
  return TurnPart(fits ? RotateRegionRect(part, settings.part_rotation, width, height) : whole, settings.rotation,
                  width, height);
}

}  // namespace tessel
