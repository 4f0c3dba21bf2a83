// The pixels of a 32-bit BMP from a picture of any PictureType.
#pragma once

#include <cstdint>

#include "picture/snapshot_picture.h"

namespace tessel {

// Writes width x height x 4 bytes, the bottom row first; of kPictureUnconverted nothing. False, with nothing written,
// for another type, for a length or size that the type cannot have, and when memory runs out.
bool ConvertYuvToRgb32(uint8_t* out, const SnapshotPicture& picture);

}  // namespace tessel
