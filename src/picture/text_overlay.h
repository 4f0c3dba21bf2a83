// Draws lines of text into a picture: white on a dark background, black on a light one.
#pragma once

#include <cstdint>

#include "base/media/private_info.h"

namespace tessel {

// Draws a stream's text into a luma plane with packed rows. The positions and the letters, of 16 x 32 pixels, are meant
// for the picture size that `text` states, and are scaled to this picture. Characters that do not fit are skipped.
// Throws std::bad_alloc if memory runs out.
void TextOverlay_Draw(uint8_t* luma, uint32_t width, uint32_t height, const KAVRA_TEXT& text);

}  // namespace tessel
