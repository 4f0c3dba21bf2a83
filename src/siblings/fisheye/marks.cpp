#include "siblings/fisheye/marks.h"

#include <cairo.h>

#include <cmath>

namespace tessel {
namespace {

constexpr std::array<uint8_t, 4> kYellow = {255, 255, 0, 255};
constexpr double kLineWidth = 2, kCurrentLineWidth = 4;  // in pixels
constexpr double kSquareSide = 10;                       // in pixels
constexpr int kPieces = 4;  // lines from one border point to the next; panoramas bend borders near the lens's axis

void TraceBorder(const std::vector<CirclePoint>& border, const Projection& projection, cairo_t* context,
                 ViewSize window) {
  const auto line_to = [&](float x, float y) { cairo_line_to(context, x * window.width, y * window.height); };
  const float period = projection.Period();
  Direction from = DirectionOf(border.back());
  WindowPoint last = projection.Find(from);
  line_to(last.x, last.y);
  for (const CirclePoint& corner : border) {
    const Direction to = DirectionOf(corner);
    for (int piece = 1; piece <= kPieces; ++piece) {
      const float share = static_cast<float>(piece) / kPieces;
      const WindowPoint next = projection.Find(Normalised((1 - share) * from + share * to));
      // A border that leaves a panorama at one side returns at the other.
      if (period > 0 && std::abs(next.x - last.x) > period / 2) {
        const float jump = std::copysign(period, next.x - last.x);
        line_to(next.x - jump, next.y);
        cairo_new_sub_path(context);
        line_to(last.x + jump, last.y);
      }
      line_to(next.x, next.y);
      last = next;
    }
    from = to;
  }
}

void TraceSquare(WindowPoint centre, cairo_t* context, ViewSize window) {
  cairo_rectangle(context, std::round(centre.x * window.width - kSquareSide / 2),
                  std::round(centre.y * window.height - kSquareSide / 2), kSquareSide, kSquareSide);
}

// Whether a direction is inside a border. Counts how many times a ray crosses the border in the stereographic plane,
// because the circle itself compresses what is near its rim.
bool Encloses(const std::vector<CirclePoint>& border, Direction direction) {
  const auto flat = [](Direction d) { return 1 / (1 + d.z) * d; };
  const Direction point = flat(direction);
  Direction from = flat(DirectionOf(border.back()));
  bool inside = false;
  for (const CirclePoint& corner : border) {
    const Direction to = flat(DirectionOf(corner));
    if ((from.y > point.y) != (to.y > point.y) &&
        point.x < from.x + (to.x - from.x) * (point.y - from.y) / (to.y - from.y)) {
      inside = !inside;
    }
    from = to;
  }
  return inside;
}

}  // namespace

void Marks::Draw(const Projection& projection, cairo_t* context, ViewSize window) const {
  if (mode == KAVRA_FEC_OUTLINE_NONE) return;
  cairo_save(context);
  for (uint32_t sub_port = 1; sub_port < kSubPorts; ++sub_port) {
    const Mark& mark = of[sub_port];
    if (mark.border.empty()) continue;
    if (mode == KAVRA_FEC_OUTLINE_BORDER) {
      TraceBorder(mark.border, projection, context, window);
    } else {
      TraceSquare(projection.Find(DirectionOf(mark.position)), context, window);
    }
    const auto& [red, green, blue, opaque] = mark.colour[3] == 255 ? mark.colour : kYellow;
    cairo_set_source_rgb(context, red / 255.0, green / 255.0, blue / 255.0);
    cairo_set_line_width(context, sub_port == current ? kCurrentLineWidth : kLineWidth);
    cairo_stroke(context);
  }
  cairo_restore(context);
}

uint32_t Marks::FindView(Direction direction) const {
  uint32_t nearest = 0;
  float best = -1;  // the cosine of the angle between `direction` and the centre of the nearest view
  for (uint32_t sub_port = 1; sub_port < kSubPorts; ++sub_port) {
    const Mark& mark = of[sub_port];
    const float nearness = Dot(DirectionOf(mark.position), direction);
    if (mark.border.empty() || nearness <= best || !Encloses(mark.border, direction)) continue;
    nearest = sub_port;
    best = nearness;
  }
  return nearest;
}

}  // namespace tessel
