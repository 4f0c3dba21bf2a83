#include "render/region_picture.h"

#include <utility>

#include "picture/picture_tools.h"
#include "picture/rotate.h"

namespace tessel {
namespace {

constexpr int32_t kNeutral = 64;

bool HasNeutralColors(const RegionSettings& settings) {
  for (const int32_t value : settings.colors) {
    if (value != kNeutral) return false;
  }
  return true;
}

bool VideoEffectsActive(const RegionSettings& settings) {
  return !HasNeutralColors(settings) || settings.sharpness > 0 || settings.expand_range;
}

uint32_t Size(const PackedPicture& picture) {
  return static_cast<uint32_t>(PictureBytes(picture.width, picture.height));
}

// What an effect cannot process stays as it is.
void ApplyVideoEffects(const RegionSettings& settings, uint8_t* picture, uint32_t width, uint32_t height) {
  if (!HasNeutralColors(settings)) {
    const auto fraction = [](int32_t value) { return static_cast<float>(value) / 128.0f; };
    const auto& [brightness, saturation, contrast, hue] = settings.colors;
    CPictureTools::AdjustColor({.brightness = fraction(brightness),
                                .contrast = fraction(contrast),
                                .hue = fraction(hue),
                                .saturation = fraction(saturation)},
                               picture, width, height);
  }
  if (settings.sharpness > 0) CPictureTools::Sharpen(picture, width, height, settings.sharpness);
  if (settings.expand_range) CPictureTools::ExpandRange(picture, width, height);
}

}  // namespace

PackedPicture RegionPicture::Prepare(PackedPicture picture, const RegionSettings& settings) {
  // Halving comes first, so that everything after it costs a quarter. Memory for what a region does not do is given
  // back: a picture takes megabytes.
  uint8_t* own = nullptr;  // the picture once it is ours
  if (!settings.half_size || picture.width % 16 != 0) {
    half_ = {};  // other widths cannot be halved
  } else {
    own = half_.Resize(Size(picture) / 4);
    if (!own) return {};
    CPictureTools::HalfScale(picture.data, own, picture.width, picture.height);
    picture = {own, picture.width / 2, picture.height / 2};
  }

  const bool effects = VideoEffectsActive(settings);
  if (!effects || own) {
    copy_ = {};
  } else if (copy_.Assign({picture.data, Size(picture)})) {
    picture.data = own = copy_.data();
  }
  if (effects && own) ApplyVideoEffects(settings, own, picture.width, picture.height);

  if (settings.rotation == kNoRotation) {
    turned_ = {};
  } else {
    if (!turned_.Resize(Size(picture))) return {};
    RotateYV12(turned_.data(), picture.data, picture.width, picture.height, static_cast<uint32_t>(settings.rotation));
    picture.data = turned_.data();
    if (settings.rotation != kRotateHalf) std::swap(picture.width, picture.height);
  }
  return picture;
}

}  // namespace tessel
