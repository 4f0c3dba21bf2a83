// Determines which part of a picture a region shows.
#pragma once

#include <cstdint>

#include "base/media/region_settings.h"

namespace tessel {

bool SwapsWidthAndHeight(int32_t rotation);

// Returns the part that is shown, in pixels of the rotated picture. `width` and `height` are those of the decoded
// picture. If no part is selected, or if it doesn't fit into the picture, the whole picture is shown.
PicturePart ShownPart(const RegionSettings& settings, int32_t width, int32_t height);

}  // namespace tessel
