#include "decoder/picture_packing.h"

#include <algorithm>
#include <cstring>

namespace tessel {
namespace {

void RoundToBytes(const uint8_t* words, uint32_t bit_depth, size_t count, uint8_t* bytes) {
  const int shift = static_cast<int>(bit_depth) - 8, half = 1 << shift >> 1;
  for (size_t i = 0; i < count; ++i) {
    int16_t word;
    std::memcpy(&word, words + 2 * i, sizeof word);
    bytes[i] = static_cast<uint8_t>(std::min((word + half) >> shift, 255));
  }
}

// Returns the row at which a line of the frame is stored in a plane of `height` rows.
uint32_t RowOfLine(uint32_t line, uint32_t height, PictureRows rows) {
  if (HasRowsInOrder(rows)) return line;
  const bool bottom = rows == PictureRows::kTwoFields ? line % 2 != 0 : rows == PictureRows::kBottomFieldOnly;
  return line / 2 + (bottom ? height / 2 : 0);
}

}  // namespace

void PackPicture(const VideoStream& stream, PictureRows rows, const uint8_t* coded, uint8_t* packed) {
  for (const uint32_t part : {1, 2, 2}) {  // luma, then the two chroma planes
    const size_t coded_pitch = size_t{stream.coded_width / part} * stream.SampleBytes();
    const uint32_t coded_height = stream.coded_height / part, width = stream.width / part;
    const uint8_t* shown_columns = coded + size_t{stream.crop_left / part} * stream.SampleBytes();
    const uint32_t top = stream.crop_top / part;
    for (uint32_t line = top; line < top + stream.height / part; ++line, packed += width) {
      const uint8_t* row = shown_columns + RowOfLine(line, coded_height, rows) * coded_pitch;
      if (stream.bit_depth > 8) {
        RoundToBytes(row, stream.bit_depth, width, packed);
      } else if (row != packed) {  // usually only chroma has to move, if anything
        std::memmove(packed, row, width);
      }
    }
    coded += coded_pitch * coded_height;
  }
}

}  // namespace tessel
