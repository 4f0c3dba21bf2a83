// Colours, sharpness and range, which each region may change for itself.
#pragma once

#include <cstdint>

#include "base/media/region_settings.h"

namespace tessel {

// Colours come out the same on a smaller picture; the other effects need it as it was decoded.
inline bool NeedWholePicture(const VideoEffects& effects) { return effects.Sharpen() || effects.expand_range; }

inline bool VideoEffectsActive(const VideoEffects& effects) {
  return effects.colors != VideoEffects().colors || NeedWholePicture(effects);
}

// On a packed picture, in place. An effect that cannot process it leaves it as it is.
void ApplyVideoEffects(const VideoEffects& effects, uint8_t* picture, uint32_t width, uint32_t height);

}  // namespace tessel
