// Clips a line to a picture, so the cost of drawing it is limited by the size of the picture.
#pragma once

#include <algorithm>

namespace tessel {

struct Pixel {
  double x = 0;
  double y = 0;
};

// Clips a line to an area of width x height with a margin around it, using the Liang-Barsky algorithm. Returns false if
// no part of the line is inside.
inline bool ClipLine(Pixel* from, Pixel* to, double width, double height, double margin) {
  const Pixel start = *from, delta = {to->x - from->x, to->y - from->y};
  double first = 0, last = 1;
  const auto meets = [&](double place, double step, double size) {
    if (step == 0) return place >= -margin && place <= size + margin;
    const double low = (-margin - place) / step, high = (size + margin - place) / step;
    first = std::max(first, std::min(low, high));
    last = std::min(last, std::max(low, high));
    return first <= last;
  };
  if (!meets(start.x, delta.x, width) || !meets(start.y, delta.y, height)) return false;
  *from = {start.x + first * delta.x, start.y + first * delta.y};
  *to = {start.x + last * delta.x, start.y + last * delta.y};
  return true;
}

}  // namespace tessel
