// Makes a decoded picture look as a region wants it.
#pragma once

#include <cstdint>

#include "core/media/frame_queue.h"
#include "render/region_settings.h"

namespace tessel {

struct PackedPicture {  // planes Y, Cr, Cb, rows packed
  const uint8_t* data = nullptr;
  uint32_t width = 0;
  uint32_t height = 0;
};

class RegionPicture {
 public:
  // The picture with the region's effects, half its size if wanted, and turned. The same memory comes back when there
  // is nothing to do; else the result stays until the next call. Without data when memory runs out.
  PackedPicture Prepare(PackedPicture picture, const RegionSettings& settings);

 private:
  NodeBuffer half_;
  NodeBuffer copy_;
  NodeBuffer turned_;
};

}  // namespace tessel
