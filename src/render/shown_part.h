// Which part of a picture a region shows, and where that lies once the picture is turned.
#pragma once

#include <cstdint>

#include "base/media/region_settings.h"

namespace tessel {

bool SwapsSides(int32_t rotation);

// In pixels of the turned picture, of one that is decoded as width x height. A part that does not fit shows all of it.
PicturePart ShownPart(const RegionSettings& settings, int32_t width, int32_t height);

}  // namespace tessel
