// One plane of a picture that is being enhanced in place.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace tessel {

struct Plane {
  uint8_t* samples = nullptr;
  int width = 0;
  int height = 0;
  ptrdiff_t pitch = 0;

  uint8_t* Row(int y) const { return samples + y * pitch; }
};

template <class Number>
uint8_t ClampedSample(Number value) {
  return static_cast<uint8_t>(std::min<Number>(std::max<Number>(value, 0), 255));
}

}  // namespace tessel
