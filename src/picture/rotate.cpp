#include "picture/rotate.h"

#include <algorithm>
#include <cstring>

#include "picture/image_utils.h"

namespace tessel {
namespace {

// Rotates a plane by a quarter turn. The output has height x width samples. `from` returns where the output's sample
// (x, y) is in the source. Working in small squares keeps both the rows read and the rows written in the cache.
template <class From>
void QuarterTurn(uint8_t* target, const uint8_t* source, uint32_t width, uint32_t height, From from) {
  constexpr uint32_t kSquare = 16;
  for (uint32_t top = 0; top < width; top += kSquare) {
    for (uint32_t left = 0; left < height; left += kSquare) {
      for (uint32_t y = top; y < std::min(top + kSquare, width); ++y) {
        for (uint32_t x = left; x < std::min(left + kSquare, height); ++x) {
          target[size_t{y} * height + x] = source[from(x, y)];
        }
      }
    }
  }
}

void RotatePlane(uint8_t* target, const uint8_t* source, uint32_t width, uint32_t height, uint32_t angle) {
  const size_t stride = width;
  if (angle == kRotateLeft) {
    QuarterTurn(target, source, width, height, [=](size_t x, size_t y) { return x * stride + width - 1 - y; });
  } else if (angle == kRotateRight) {
    QuarterTurn(target, source, width, height, [=](size_t x, size_t y) { return (height - 1 - x) * stride + y; });
  } else {
    std::reverse_copy(source, source + stride * height, target);
  }
}

}  // namespace

void RotateYV12(uint8_t* target, const uint8_t* source, uint32_t width, uint32_t height, uint32_t angle) {
  const Yv12Layout layout(width, height);
  if (angle > kRotateHalf) {
    std::memcpy(target, source, layout.size);
    return;
  }
  RotatePlane(target, source, width, height, angle);
  RotatePlane(target + layout.cr, source + layout.cr, width / 2, height / 2, angle);
  RotatePlane(target + layout.cb, source + layout.cb, width / 2, height / 2, angle);
}

}  // namespace tessel
