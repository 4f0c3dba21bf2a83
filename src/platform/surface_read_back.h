// Fetches a picture from the memory of a graphics card.
#pragma once

#include <cstdint>

#include "platform/video_output.h"

namespace tessel {

// Writes planes Y, Cr, Cb with packed rows. False when the surface cannot be read or is smaller than the picture.
bool ReadBackSurface(VideoSurface& surface, uint32_t width, uint32_t height, uint8_t* picture);

}  // namespace tessel
