// How a drag or a scan moves the position of a fisheye view: a point in fractions of the circle's box.
#pragma once

#include <cstdint>
#include <optional>

#include "base/os/result_code.h"
#include "tessel/tessel.h"

namespace tessel {

// Turns a position around the centre, by radians. Empty for the centre itself, for a position more than 0.4 from it,
// and for numbers that are not finite.
std::optional<tagPTZParam> TurnPosition(tagPTZParam position, float angle);

// The position of `view` after the pointer went `from` one point `to` another; `start` was its position before. The
// view's present position stands in `x` and `y` where the drag cannot move it.
ResultCode DragPosition(const tagFECParam& view, tagPTZParam start, tagPTZParam from, tagPTZParam to, float* x,
                        float* y);

// The panoramas of floor and ceiling run in other directions than DragPosition takes for granted. This is the end of a
// drag in the window of `dragged_in`, as it counts for `view`.
tagPTZParam MirrorDrag(const tagFECParam& view, const tagFECParam& dragged_in, tagPTZParam from, tagPTZParam to);

}  // namespace tessel
