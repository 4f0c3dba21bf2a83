#include "base/media/region_settings.h"

#include "tessel/tessel.h"

namespace tessel {

// Stores the part without rotating it, because that requires the size of the picture, which may not be known yet.
ResultCode RegionSettings::SetPart(const _TQ_RECT_* rect) {
  const PicturePart chosen = rect ? PicturePart{rect->left, rect->top, rect->right, rect->bottom} : PicturePart();
  if (rect && !chosen.IsLargeEnough()) return TQ_ERR_PARAM;
  part = chosen;
  part_rotation = rotation;
  return TQ_OK;
}

ResultCode RegionSettings::SetRotation(int32_t code) {
  if (code < kNoRotation || code > kLastRotation) return TQ_ERR_PARAM;
  rotation = code;
  return TQ_OK;
}

ResultCode RegionSettings::SetEffect(uint32_t effect, int32_t value) {
  switch (effect) {
    case kVideoEffectBrightness:
    case kVideoEffectSaturation:
    case kVideoEffectContrast:
    case kVideoEffectHue:
      effects.colors[effect] = value >= 0 && value <= VideoEffects::kStrongest ? value : VideoEffects::kNeutral;
      return TQ_OK;
    case kVideoEffectSharpness:
      effects.sharpness = value;
      return TQ_OK;
    case kVideoEffectScaling:
      half_size = static_cast<uint32_t>(value) > 1;
      return TQ_OK;
    case kVideoEffectExpandRange:
      effects.expand_range = value != 0;
      return TQ_OK;
    case kVideoEffectVerticalSync:  // ignored: the display server gets each picture immediately
      return TQ_OK;
    default:
      return TQ_ERR_NOT_SUPPORTED;
  }
}

}  // namespace tessel
