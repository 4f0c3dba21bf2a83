// Which part of a picture a region shows, and where that lies once the picture is turned.
#pragma once

#include <cstdint>

#include "base/media/region_settings.h"

namespace tessel {

bool SwapsSides(int32_t rotation);

// The part in pixels of the turned picture. `width` and `height` are those of the decoded picture. When the region's
// part does not fit into the picture, it is all of it.
PicturePart ShownPart(const RegionSettings& settings, int32_t width, int32_t height);

}  // namespace tessel
