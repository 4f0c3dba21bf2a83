#include "decoder/picture_packing.h"

#include <gtest/gtest.h>

#include <vector>

namespace tessel {
namespace {

// Returns the value of a sample, which encodes its plane, row and column.
uint8_t Sample(uint32_t plane, uint32_t row, uint32_t column) {
  return static_cast<uint8_t>(plane * 80 + row * 8 + column);
}

// Describes an 8 x 8 picture, of which rows 2 to 5 and columns 4 to 7 are shown.
VideoStream Cropped() {
  return {.coded_width = 8, .coded_height = 8, .crop_left = 4, .crop_top = 2, .width = 4, .height = 4};
}

template <class RowAt>  // row_at(row) returns the source row that is shown as `row`
std::vector<uint8_t> Expected(RowAt row_at) {
  std::vector<uint8_t> picture;
  for (uint32_t plane = 0; plane < 3; ++plane) {
    const uint32_t part = plane == 0 ? 1 : 2;
    for (uint32_t row = 2 / part; row < 6 / part; ++row) {
      for (uint32_t column = 4 / part; column < 8 / part; ++column) {
        picture.push_back(Sample(plane, row_at(row), column));
      }
    }
  }
  return picture;
}

TEST(PicturePackingTest, KeepsOnlyTheShownPart) {
  for (const uint32_t bit_depth : {8, 9, 10}) {
    VideoStream stream = Cropped();
    stream.bit_depth = bit_depth;
    std::vector<uint8_t> picture;
    for (uint32_t plane = 0; plane < 3; ++plane) {
      const uint32_t size = plane == 0 ? 8 : 4;
      for (uint32_t at = 0; at < size * size; ++at) {
        const uint32_t sample = Sample(plane, at / size, at % size);
        const uint32_t word = bit_depth == 8 ? sample : sample << (bit_depth - 8) | 1;
        picture.push_back(static_cast<uint8_t>(word));
        if (bit_depth > 8) picture.push_back(static_cast<uint8_t>(word >> 8));
      }
    }
    PackPicture(stream, PictureRows::kFrame, picture.data(), picture.data());
    std::vector<uint8_t> expected = Expected([](uint32_t row) { return row; });
    for (uint8_t& sample : expected) sample += bit_depth == 9;  // a half is rounded up
    picture.resize(expected.size());
    EXPECT_EQ(picture, expected) << bit_depth;
  }
}

TEST(PicturePackingTest, WeavesFields) {
  std::vector<uint8_t> coded;
  for (uint32_t plane = 0; plane < 3; ++plane) {
    const uint32_t size = plane == 0 ? 8 : 4;
    for (uint32_t row = 0; row < size; ++row) {
      const uint32_t woven_row = row < size / 2 ? 2 * row : 2 * row - size + 1;
      for (uint32_t column = 0; column < size; ++column) coded.push_back(Sample(plane, woven_row, column));
    }
  }
  std::vector<uint8_t> packed(4 * 4 * 3 / 2);
  PackPicture(Cropped(), PictureRows::kTwoFields, coded.data(), packed.data());
  EXPECT_EQ(packed, Expected([](uint32_t row) { return row; }));
  PackPicture(Cropped(), PictureRows::kBottomFieldOnly, coded.data(), packed.data());
  EXPECT_EQ(packed, Expected([](uint32_t row) { return row | 1; }));
  PackPicture(Cropped(), PictureRows::kTopFieldOnly, coded.data(), packed.data());
  EXPECT_EQ(packed, Expected([](uint32_t row) { return row & ~1u; }));
}

}  // namespace
}  // namespace tessel
