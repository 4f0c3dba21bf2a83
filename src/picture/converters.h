// Converts pictures to the pixels of a 32-bit BMP.
#pragma once

#include <cstdint>

#include "picture/snapshot_picture.h"

namespace tessel {

// Writes width x height x 4 bytes, bottom row first, or nothing for kPictureUnconverted. Returns false, and writes
// nothing, if the type of the picture is unknown, its size or length is invalid, or memory runs out.
bool ConvertYuvToRgb32(uint8_t* out, const SnapshotPicture& picture);

}  // namespace tessel
