// Computes how a drag or a scan moves the position of a fisheye view. A position is a point in the square around the
// lens's circle, with coordinates from 0 to 1.
#pragma once

#include <cstdint>
#include <optional>

#include "base/os/result_code.h"
#include "tessel/tessel.h"

namespace tessel {

// Rotates a position around the centre by an angle in radians. Returns nothing for the centre itself, for a position
// more than 0.4 away from it, and for numbers that are not finite.
std::optional<tagPTZParam> TurnPosition(tagPTZParam position, float angle);

// Computes the position of `view` after the pointer was dragged from `from` to `to`. `start` is the position before the
// drag. If the drag can't move the view, `x` and `y` receive its present position.
ResultCode DragPosition(const tagFECParam& view, tagPTZParam start, tagPTZParam from, tagPTZParam to, float* x,
                        float* y);

// Converts the end of a drag in the window of `dragged_in` for use with `view`. If the camera is on a floor or ceiling,
// views don't move in the directions that DragPosition assumes.
tagPTZParam MirrorDrag(const tagFECParam& view, const tagFECParam& dragged_in, tagPTZParam from, tagPTZParam to);

}  // namespace tessel
