// Where the pixels of a view look. The lens is orthographic and covers 180 degrees.
#pragma once

#include <array>
#include <optional>

#include "siblings/fisheye/tq_render.h"

namespace tessel {

// x right, y down, z along the lens.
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

// In fractions of a window.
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

inline constexpr int kPointsAnEdge = 16;
using Border = std::array<CirclePoint, 4 * kPointsAnEdge>;

// In every kind of view the point (x, y) looks along RowAt(y).scale * ColumnAt(x) + RowAt(y).offset, so a whole table
// needs sines only for one row and one column.
class Projection {
 public:
  struct Row {
    float scale = 1;
    Direction offset;
  };

  Projection(const ViewParameters& view, float height_by_width);

  Direction ColumnAt(float x) const;
  Row RowAt(float y) const;
  // Otherwise x and y of the sum are those of the unit direction already.
  bool NeedsNormalising() const { return IsPtz(kind_); }

  std::optional<Direction> Look(WindowPoint point) const;  // none outside the window or the lens
  Border BorderSeen() const;                               // of a PTZ view; what is behind the lens goes to the rim

  // Of the other views: where a direction appears, maybe beside the window; and after how many widths of the window a
  // panorama comes round, else 0.
  WindowPoint Find(Direction d) const;
  float Period() const;

 private:
  Direction Sum(WindowPoint point) const;
  bool OnCeiling() const { return kind_ == ViewKind::kCeiling180 || kind_ == ViewKind::kCeiling360; }

  ViewKind kind_;
  float scan_;  // radians
  // Of a PTZ view: to the middle of its window, and from there to the right and the lower edge.
  Direction forward_, right_, down_;
};

}  // namespace tessel
