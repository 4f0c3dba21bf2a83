// Writes lines of text into a picture: white on dark surroundings, black on light ones.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace tessel {

struct TextOverlayLine {
  uint32_t x = 0;
  uint32_t y = 0;
  std::string_view text;  // GBK
};

struct TextOverlayRequest {
  // In a picture of this size the lines stand where they say, and a letter takes 16 x 32 pixels.
  uint32_t reference_width = 0;
  uint32_t reference_height = 0;
  std::span<const TextOverlayLine> lines;
};

// Writes the lines into a luma plane with packed rows. Characters that do not fit are left out. Throws when memory runs
// out.
void TextOverlay_Draw(uint8_t* luma, uint32_t width, uint32_t height, const TextOverlayRequest& request);

}  // namespace tessel
