// Test pictures for displays.
#pragma once

#include <algorithm>
#include <cstdint>
#include <random>
#include <vector>

namespace tessel::test {

struct Picture {  // planes Y, Cr, Cb
  Picture(uint32_t picture_width, uint32_t picture_height, uint8_t sample = 0)
      : width(picture_width), height(picture_height), bytes(size_t{width} * height * 3 / 2, sample) {}

  void Fill(uint32_t left, uint32_t top, uint32_t right, uint32_t bottom, uint32_t rgb);
  uint32_t Size() const { return static_cast<uint32_t>(bytes.size()); }

  uint32_t width, height;
  std::vector<uint8_t> bytes;
};

// Fills a rectangle with a colour, in BT.601 and studio range.
inline void Picture::Fill(uint32_t left, uint32_t top, uint32_t right, uint32_t bottom, uint32_t rgb) {
  const double r = rgb >> 16 & 255, g = rgb >> 8 & 255, b = rgb & 255;
  const auto fill = [&](uint8_t* plane, uint32_t scale, double value) {
    for (uint32_t y = top / scale; y < bottom / scale; ++y) {
      std::fill_n(plane + size_t{y} * (width / scale) + left / scale, (right - left) / scale,
                  static_cast<uint8_t>(value));
    }
  };
  uint8_t* const cr = bytes.data() + size_t{width} * height;
  fill(bytes.data(), 1, 16.5 + 0.257 * r + 0.504 * g + 0.098 * b);
  fill(cr, 2, 128.5 + 0.439 * r - 0.368 * g - 0.071 * b);
  fill(cr + size_t{width} * height / 4, 2, 128.5 - 0.148 * r - 0.291 * g + 0.439 * b);
}

inline Picture Noise(uint32_t width, uint32_t height, uint32_t seed) {
  Picture picture(width, height);
  std::mt19937 random(seed);
  for (uint8_t& sample : picture.bytes) sample = static_cast<uint8_t>(random());
  return picture;
}

inline constexpr uint32_t kRed = 0xE02020, kGreen = 0x20C040, kBlue = 0x3050E0, kYellow = 0xE0E040;
inline constexpr uint32_t kWhite = 0xFFFFFF;

// Returns a white picture with a coloured rectangle in each corner, a quarter as wide and high as the picture.
inline Picture FourCorners(uint32_t width, uint32_t height) {
  Picture picture(width, height);
  const uint32_t x = width / 4, y = height / 4;
  picture.Fill(0, 0, width, height, kWhite);
  picture.Fill(0, 0, x, y, kRed);
  picture.Fill(width - x, 0, width, y, kGreen);
  picture.Fill(0, height - y, x, height, kBlue);
  picture.Fill(width - x, height - y, width, height, kYellow);
  return picture;
}

}  // namespace tessel::test
