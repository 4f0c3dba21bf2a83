#include "render/video_effects.h"

#include "picture/picture_tools.h"

namespace tessel {

void ApplyVideoEffects(const VideoEffects& effects, uint8_t* picture, uint32_t width, uint32_t height) {
  if (effects.colors != VideoEffects().colors) {
    const auto fraction = [](int32_t value) { return static_cast<float>(value) / (2 * VideoEffects::kNeutral); };
    const auto& [brightness, saturation, contrast, hue] = effects.colors;
    CPictureTools::AdjustColor({.brightness = fraction(brightness),
                                .contrast = fraction(contrast),
                                .hue = fraction(hue),
                                .saturation = fraction(saturation)},
                               picture, width, height);
  }
  if (effects.Sharpen()) CPictureTools::Sharpen(picture, width, height, effects.sharpness);
  if (effects.expand_range) CPictureTools::ExpandRange(picture, width, height);
}

}  // namespace tessel
