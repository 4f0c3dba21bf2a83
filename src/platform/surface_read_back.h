// Fetches a picture from the memory of a graphics card.
#pragma once

#include <cstdint>

#include "platform/video_output.h"

namespace tessel {

// Writes the picture as planes Y, Cr and Cb with packed rows. Returns false if the surface can't be read or is smaller
// than the picture.
bool ReadBackSurface(VideoSurface& surface, uint32_t width, uint32_t height, uint8_t* picture);

}  // namespace tessel
