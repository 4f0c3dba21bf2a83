// Makes a decoded picture look as a region wants it.
#pragma once

#include <cstdint>

#include "base/media/frame_queue.h"
#include "base/media/region_settings.h"

namespace tessel {

struct PackedPicture {  // planes Y, Cr, Cb, rows packed
  const uint8_t* data = nullptr;
  uint32_t width = 0;
  uint32_t height = 0;
  PictureColours colours{};

  uint32_t Size() const { return static_cast<uint32_t>(PictureBytes(width, height)); }
};

class RegionPicture {
 public:
  // Gives the picture the region's effects, half its size if the region wants that, and turns it. When there is nothing
  // to do, the answer is the picture as it came; else the result is valid until the next call. Without memory for a
  // step that step is left out, but a picture that cannot be turned comes back without data.
  PackedPicture Prepare(PackedPicture picture, const RegionSettings& settings);

 private:
  void Halve(PackedPicture* picture);
  void ApplyEffects(PackedPicture* picture, const VideoEffects& effects);
  void Turn(PackedPicture* picture, int32_t rotation);

  NodeBuffer halved_;
  NodeBuffer changed_;
  NodeBuffer turned_;
};

}  // namespace tessel
