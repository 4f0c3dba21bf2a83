// Adjusts the brightness, contrast, hue and saturation of a picture.
#pragma once

#include <cstdint>

namespace tessel {

// Each value is from 0 to 1, and 0.5 is neutral.
struct ColorSettings {
  float brightness = 0.5f;
  float contrast = 0.5f;
  float hue = 0.5f;
  float saturation = 0.5f;
};

// Adjusts a YV12 picture, which must have no padding, in place. Returns false, and changes nothing, if a setting is
// outside 0 to 1.
bool IMG_AdjustColor(const ColorSettings& settings, uint8_t* picture, uint32_t width, uint32_t height,
                     bool full_range = false);

}  // namespace tessel
