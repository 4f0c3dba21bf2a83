// Characters as small masks, for text that is drawn into pictures or over them.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace tessel {

struct Glyph {
  int width = 0;
  int height = 0;
  int stride = 0;            // bytes from row to row
  std::vector<uint8_t> ink;  // 0 is background, 255 full ink; for a plain yes or no take 128 and above
};

// The character drawn to fill a cell of that size; always the same mask while it is in use, so asking costs little.
// Null for a cell without pixels or larger than 1,024, or when memory runs out. Any thread.
std::shared_ptr<const Glyph> GetGlyph(char32_t code, int width, int height);

// Texts are laid out in cells: from here on a character takes two of them.
inline constexpr char32_t kFirstWideCharacter = 256;

// GBK bytes as character codes; what is no GBK becomes a question mark.
std::u32string DecodeGbk(std::string_view text);

}  // namespace tessel
