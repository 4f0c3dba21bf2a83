// Colours, sharpness and range, which each region may change for itself.
#pragma once

#include <cstdint>

#include "base/media/region_settings.h"

namespace tessel {

// True: the effects need the picture at its decoded size. Colours alone come out the same on a smaller one.
inline bool NeedWholePicture(const VideoEffects& effects) { return effects.Sharpen() || effects.expand_range; }

inline bool VideoEffectsActive(const VideoEffects& effects) {
  return effects.colors != VideoEffects().colors || NeedWholePicture(effects);
}

// On a packed picture, in place. An effect that cannot process it leaves it as it is.
void ApplyVideoEffects(const VideoEffects& effects, uint8_t* picture, uint32_t width, uint32_t height, bool full_range);

}  // namespace tessel
