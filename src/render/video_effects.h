// Colours, sharpness and range, which each region may change for itself.
#pragma once

#include <array>
#include <cstdint>

namespace tessel {

struct VideoEffects {
  static constexpr int32_t kNeutral = 64;
  static constexpr int32_t kSharpest = 6;

  std::array<int32_t, 4> colors = {kNeutral, kNeutral, kNeutral, kNeutral};  // brightness, saturation, contrast, hue
  int32_t sharpness = 0;
  bool expand_range = false;

  bool operator==(const VideoEffects&) const = default;
};

inline bool VideoEffectsActive(const VideoEffects& effects) { return effects != VideoEffects(); }

// Colours come out the same on a smaller picture; the other effects need it as it was decoded.
inline bool NeedWholePicture(const VideoEffects& effects) { return effects.sharpness > 0 || effects.expand_range; }

// On a packed picture, in place. An effect that cannot process it leaves it as it is.
void ApplyVideoEffects(const VideoEffects& effects, uint8_t* picture, uint32_t width, uint32_t height, bool full_range);

}  // namespace tessel
