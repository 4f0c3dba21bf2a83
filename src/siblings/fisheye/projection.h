// Computes which direction each point of a view shows. The lens is orthographic and covers 180 degrees.
#pragma once

#include <array>
#include <optional>

#include "siblings/fisheye/tq_render.h"

namespace tessel {

// A direction as the camera sees it: x to the right, y down, z along the lens.
struct Direction {
  float x = 0;
  float y = 0;
  float z = 0;
};
inline Direction operator+(Direction a, Direction b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
inline Direction operator*(float factor, Direction d) { return {factor * d.x, factor * d.y, factor * d.z}; }
inline float Dot(Direction a, Direction b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
Direction Normalised(Direction d);

bool InCircle(CirclePoint point);
Direction DirectionOf(CirclePoint point);

// A point in a window, in fractions of the window's width and height.
struct WindowPoint {
  float x = 0;
  float y = 0;
};

struct ViewParameters {
  ViewKind kind = ViewKind::kCircle;
  CirclePoint position;
  float range = kFirstRange;
  float scan_degrees = 0;

  bool operator==(const ViewParameters&) const = default;
};

inline constexpr int kPointsPerEdge = 16;
using Border = std::array<CirclePoint, 4 * kPointsPerEdge>;

// Maps points of a view's window to directions, and back. In every kind of view, the point (x, y) shows the direction
// RowAt(y).scale * ColumnAt(x) + RowAt(y).offset, so a table of all points needs sines and cosines only for one row and
// one column.
class Projection {
 public:
  struct Row {
    float scale = 1;
    Direction offset;
  };

  Projection(const ViewParameters& view, float height_by_width);

  Direction ColumnAt(float x) const;
  Row RowAt(float y) const;
  // Whether the sum of row and column must be normalised. Otherwise, its x and y are already those of the unit
  // direction.
  bool NeedsNormalising() const { return IsPtz(kind_); }

  // Returns the direction that a point shows. Empty if the point is outside the window or, in a view of the whole
  // circle, outside the circle.
  std::optional<Direction> Look(WindowPoint point) const;
  // Returns the border of what a PTZ view shows. Parts of it that are behind the lens are moved to the rim of the
  // circle.
  Border BorderSeen() const;

  // Returns where a direction appears in a view, which may be outside the window. Not for PTZ views.
  WindowPoint Find(Direction d) const;
  // Returns after how many widths of the window a panorama repeats itself, or 0 for views that don't. Not for PTZ
  // views.
  float Period() const;

 private:
  Direction Sum(WindowPoint point) const;
  bool OnCeiling() const { return kind_ == ViewKind::kCeiling180 || kind_ == ViewKind::kCeiling360; }

  ViewKind kind_;
  float scan_;  // in radians
  // For PTZ views: the direction to the middle of the window, and the vectors from there to its right and lower edges.
  Direction forward_, right_, down_;
};

}  // namespace tessel
