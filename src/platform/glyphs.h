// Renders characters as masks, for text that is drawn into pictures or over them.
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
  std::vector<uint8_t> ink;  // from 0 for background to 255 for full ink; without anti-aliasing, 128 and above is ink
};

// Returns a character that fills a cell of the given size. Glyphs are cached. Returns null if the width or height is
// not between 1 and 1,024 pixels, or if memory runs out. Thread-safe.
std::shared_ptr<const Glyph> GetGlyph(char32_t code, int width, int height);

// Characters from this code on are twice as wide as letters.
inline constexpr char32_t kFirstWideCharacter = 256;

// Decodes GBK. Invalid bytes become question marks.
std::u32string DecodeGbk(std::string_view text);

}  // namespace tessel
