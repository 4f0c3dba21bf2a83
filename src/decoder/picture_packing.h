// Converts a decoded picture to the form that the renderer expects: YV12 in the shown size, without padding between
// rows. The decoded picture has its coded size, and may have 16-bit samples or separate fields.
#pragma once

#include <cstdint>

#include "decoder/libraries/video_library.h"

namespace tessel {

// Separate fields are interleaved. If one is missing, the lines of the other are doubled. `packed` may be `coded`
// itself unless the picture has separate fields.
void PackPicture(const VideoStream& stream, PictureRows rows, const uint8_t* coded, uint8_t* packed);

}  // namespace tessel
