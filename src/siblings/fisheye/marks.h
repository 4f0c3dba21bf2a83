// Marks in a wide view that show where the PTZ views point.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "siblings/fisheye/view_picture.h"

namespace tessel {

struct Mark {
  std::vector<CirclePoint> border;  // empty if the view has no mark
  CirclePoint position;
  std::array<uint8_t, 4> colour = {};

  bool operator==(const Mark&) const = default;
};

struct Marks {
  std::array<Mark, kSubPorts> of;  // indexed by the sub-port of the PTZ view
  uint32_t current = 0;
  uint32_t mode = KAVRA_FEC_OUTLINE_BORDER;

  void Draw(const Projection& projection, _cairo* context, ViewSize window) const;
  // Returns the marked view that shows this direction, or 0 if none does. If several do, the one with the nearest
  // centre is returned.
  uint32_t FindView(Direction direction) const;
  bool operator==(const Marks&) const = default;
};

}  // namespace tessel
