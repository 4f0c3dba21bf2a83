// Computes how a drag or a scan moves the position of a fisheye view. A position is a point in the square around the
// lens's circle, with coordinates from 0 to 1.
#pragma once

#include <optional>

#include "base/os/result_code.h"
#include "tessel/tessel.h"

namespace tessel {

// Rotates a position around the centre by an angle in radians. Returns nothing for the centre itself, for a position
// more than 0.4 away from it, and for numbers that are not finite.
std::optional<tagPTZParam> TurnPosition(tagPTZParam position, float angle);

// Computes the position of `view` after the pointer was dragged from `from` to `to`. `start` is the position before the
// drag. `start` must not be the centre, and `to` must be inside the window. If the drag can't move the view, `x` and
// `y` receive its current position.
ResultCode DragPosition(const tagFECParam& view, tagPTZParam start, tagPTZParam from, tagPTZParam to, float* x,
                        float* y);

// Converts the end of a drag for DragPosition. It changes only if `view` is a PTZ view and `dragged_in`, in whose
// window the pointer was dragged, is a wide view of a camera on a floor or ceiling. The PTZ view then has to move in
// the opposite direction, so the movement in one coordinate is reversed, and on a floor also doubled.
tagPTZParam MirrorDrag(const tagFECParam& view, const tagFECParam& dragged_in, tagPTZParam from, tagPTZParam to);

}  // namespace tessel
