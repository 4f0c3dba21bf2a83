// Turns a picture as a codec leaves it (coded size, perhaps 16-bit samples or separate fields) into what the renderer
// gets: YV12 of the shown size, rows packed.
#pragma once

#include <cstdint>

#include "decoder/libraries/video_library.h"

namespace tessel {

// `packed` may be `coded` itself, unless the picture is one of fields. Their lines take turns afterwards; where one
// field is missing, the lines of the other stand twice.
void PackPicture(const VideoStream& stream, PictureRows rows, const uint8_t* coded, uint8_t* packed);

}  // namespace tessel
