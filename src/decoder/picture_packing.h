// Turns a picture as a codec leaves it (coded size, perhaps 16-bit samples or separate fields) into what the renderer
// gets: YV12 of the shown size, rows packed.
#pragma once

#include <cstdint>

#include "decoder/video_library.h"

namespace tessel {

// Whether the codec's picture already is that.
bool IsPacked(const VideoStream& stream);

// In place: what leaves the picture never grows.
void PackPicture(const VideoStream& stream, uint8_t* picture);

// Each plane of `coded` holds the rows of the top field, then those of the bottom field; in `packed` the lines take
// turns. Where a field is missing (1 top, 2 bottom) the lines of the other one stand twice.
void WeaveFields(const VideoStream& stream, uint8_t missing_field, const uint8_t* coded, uint8_t* packed);

}  // namespace tessel
