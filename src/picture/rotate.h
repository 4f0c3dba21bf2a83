// Turning pictures for the display.
#pragma once

#include <cstdint>

namespace tessel {

enum RotateAngle : uint32_t {
  kRotateLeft = 0,   // counter-clockwise; as for kRotateRight the result is height wide and width tall
  kRotateRight = 1,  // clockwise
  kRotateHalf = 2,
};

// Turns a packed 4:2:0 picture into `target`, which has the same size and must not overlap `source`. Any other angle
// copies the picture.
void RotateYV12(uint8_t* target, const uint8_t* source, uint32_t width, uint32_t height, uint32_t angle);

}  // namespace tessel
