// Applies the effects, size and rotation of a region to a decoded picture.
#pragma once

#include <cstdint>

#include "base/media/frame_queue.h"
#include "base/media/region_settings.h"

namespace tessel {

// A picture with the planes Y, Cr and Cb, without gaps between the rows.
struct PackedPicture {
  const uint8_t* data = nullptr;
  uint32_t width = 0;
  uint32_t height = 0;
  PictureColours colours{};

  uint32_t Size() const { return static_cast<uint32_t>(PictureBytes(width, height)); }
};

class RegionPicture {
 public:
  // Applies the region's effects, halves the picture if the settings say so, and rotates it. If there is nothing to do,
  // the picture is returned unchanged. Otherwise the result is valid until the next call. If memory runs out, effects
  // and halving are skipped, but a picture that can't be rotated is returned without data.
  PackedPicture Prepare(PackedPicture picture, const RegionSettings& settings);

 private:
  void Halve(PackedPicture* picture);
  void ApplyEffects(PackedPicture* picture, const VideoEffects& effects);
  void Rotate(PackedPicture* picture, int32_t rotation);

  NodeBuffer halved_;
  NodeBuffer changed_;
  NodeBuffer rotated_;
};

}  // namespace tessel
