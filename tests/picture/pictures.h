// Pictures for the tests of the picture functions.
#pragma once

#include <cmath>
#include <cstdint>
#include <random>
#include <vector>

#include "picture/image_utils.h"

namespace tessel {

inline std::vector<uint8_t> RandomPicture(uint32_t width, uint32_t height) {
  std::mt19937 random(width * 31 + height);
  std::vector<uint8_t> picture(Yv12Layout(width, height).size);
  for (uint8_t& sample : picture) sample = static_cast<uint8_t>(random());
  return picture;
}

// Returns a picture of smooth waves, different in each plane, which a good encoder preserves almost exactly.
inline std::vector<uint8_t> SmoothPicture(uint32_t width, uint32_t height) {
  const Yv12Layout layout(width, height);
  std::vector<uint8_t> picture(layout.size);
  const auto fill = [&](size_t start, uint32_t columns, uint32_t rows, double wave) {
    for (uint32_t y = 0; y < rows; ++y) {
      for (uint32_t x = 0; x < columns; ++x) {
        picture[start + size_t{y} * columns + x] =
            static_cast<uint8_t>(128 + 60 * std::sin(x / wave) + 50 * std::cos(y / (wave + 3)));
      }
    }
  };
  fill(0, width, height, 11);
  fill(layout.cr, width / 2, height / 2, 7);
  fill(layout.cb, width / 2, height / 2, 23);
  return picture;
}

}  // namespace tessel
