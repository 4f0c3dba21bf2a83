#include "decoder/picture_packing.h"

#include <algorithm>
#include <cstring>

namespace tessel {
namespace {

// One plane of a picture before and after; sizes in samples.
struct Plane {
  size_t coded_at;  // of the first shown sample's plane
  size_t packed_at;
  uint32_t coded_width;
  uint32_t coded_height;
  uint32_t left;
  uint32_t top;
  uint32_t width;
  uint32_t height;
};

// In memory order: luma, then the two chroma planes.
template <class Visit>
void ForEachPlane(const VideoStream& s, Visit visit) {
  size_t coded_at = 0, packed_at = 0;
  for (int plane = 0; plane < 3; ++plane) {
    const uint32_t part = plane == 0 ? 1 : 2;
    const Plane p{coded_at,           packed_at,         s.coded_width / part, s.coded_height / part,
                  s.crop_left / part, s.crop_top / part, s.width / part,       s.height / part};
    visit(p);
    coded_at += size_t{p.coded_width} * p.coded_height;
    packed_at += size_t{p.width} * p.height;
  }
}

void RoundToBytes(const uint8_t* words, uint32_t bit_depth, size_t count, uint8_t* bytes) {
  const int shift = static_cast<int>(bit_depth) - 8, half = 1 << shift >> 1;
  for (size_t i = 0; i < count; ++i) {
    int16_t word;
    std::memcpy(&word, words + 2 * i, 2);
    const int rounded = (word + half) >> shift;
    bytes[i] = static_cast<uint8_t>(rounded > 255 ? 255 : rounded);
  }
}

}  // namespace

bool IsPacked(const VideoStream& stream) {
  return stream.bit_depth == 8 && stream.width == stream.coded_width && stream.height == stream.coded_height;
}

void PackPicture(const VideoStream& stream, uint8_t* picture) {
  ForEachPlane(stream, [&](const Plane& p) {
    const uint8_t* from = picture + (p.coded_at + size_t{p.top} * p.coded_width + p.left) * stream.SampleBytes();
    uint8_t* to = picture + p.packed_at;
    if (stream.bit_depth == 8 && p.width == p.coded_width) {
      std::memmove(to, from, size_t{p.width} * p.height);
      return;
    }
    for (uint32_t row = 0; row < p.height; ++row, to += p.width, from += p.coded_width * stream.SampleBytes()) {
      if (stream.bit_depth > 8) {
        RoundToBytes(from, stream.bit_depth, p.width, to);
      } else {
        std::memmove(to, from, p.width);
      }
    }
  });
}

void WeaveFields(const VideoStream& stream, uint8_t missing_field, const uint8_t* coded, uint8_t* packed) {
  ForEachPlane(stream, [&](const Plane& p) {
    for (uint32_t row = 0; row < p.height; ++row) {
      const uint32_t coded_row = p.top + row;
      const bool bottom = missing_field == 0 ? coded_row % 2 != 0 : missing_field == 1;
      const size_t line = coded_row / 2 + (bottom ? p.coded_height / 2 : 0);
      std::memcpy(packed + p.packed_at + size_t{row} * p.width, coded + p.coded_at + line * p.coded_width + p.left,
                  p.width);
    }
  });
}

}  // namespace tessel
