#include "siblings/fisheye/projection.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace tessel {
namespace {

constexpr float kPi = std::numbers::pi_v<float>;
constexpr float kRounding = 1e-5f;     // how far a position on the rim may be outside the circle, due to rounding
constexpr float kNegligible = 1e-12f;  // squared length up to which a vector is treated as zero
constexpr float kZoom = 0.9f;          // a PTZ view spans 90 degrees at range 0 and 11 at range 1

Direction Cross(Direction a, Direction b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

// Returns the direction of the floor of the room, as a camera that is mounted for this kind of PTZ view sees it.
Direction RoomDown(ViewKind kind) {
  if (kind == ViewKind::kWallPtz) return {0, 1, 0};
  return {0, 0, kind == ViewKind::kCeilingPtz ? 1.0f : -1.0f};
}

float Centred(float fraction) { return 2 * fraction - 1; }
CirclePoint PointOf(Direction unit) { return {(1 + unit.x) / 2, (1 + unit.y) / 2}; }

}  // namespace

Direction Normalised(Direction d) { return 1 / std::sqrt(std::max(Dot(d, d), kNegligible)) * d; }

bool InCircle(CirclePoint point) { return std::hypot(Centred(point.u), Centred(point.v)) <= 1 + kRounding; }

Direction DirectionOf(CirclePoint point) {
  const float x = Centred(point.u), y = Centred(point.v);
  return {x, y, std::sqrt(std::max(1 - x * x - y * y, 0.0f))};
}

Projection::Projection(const ViewParameters& view, float height_by_width)
    : kind_(view.kind), scan_(std::fmod(view.scan_degrees, 360.0f) * kPi / 180), forward_(DirectionOf(view.position)) {
  const Direction level = Cross(RoomDown(kind_), forward_);
  const Direction right = Dot(level, level) > kNegligible ? Normalised(level) : Direction{1, 0, 0};
  const float half_width = 1 - kZoom * view.range;
  right_ = half_width * right;
  down_ = half_width * height_by_width * Cross(forward_, right);
}

float Projection::Period() const {
  if (kind_ == ViewKind::kCeiling360 || kind_ == ViewKind::kFloor360) return 1;
  return kind_ == ViewKind::kCeiling180 || kind_ == ViewKind::kFloor180 ? 2 : 0;
}

Direction Projection::ColumnAt(float x) const {
  if (IsPtz(kind_)) return Centred(x) * right_;
  if (kind_ == ViewKind::kCircle) return {Centred(x), 0, 0};
  if (kind_ == ViewKind::kHalfSphere) {
    const float longitude = (x - 0.5f) * kPi;
    return {std::sin(longitude), 0, std::cos(longitude)};
  }
  const float around = (x - 0.5f) * 2 * kPi / Period() + scan_;
  return {std::sin(around), OnCeiling() ? -std::cos(around) : std::cos(around), 0};
}

Projection::Row Projection::RowAt(float y) const {
  if (IsPtz(kind_)) return {1, forward_ + Centred(y) * down_};
  if (kind_ == ViewKind::kCircle) return {1, {0, Centred(y), 0}};
  if (kind_ == ViewKind::kHalfSphere) {
    const float latitude = (y - 0.5f) * kPi;
    return {std::cos(latitude), {0, std::sin(latitude), 0}};
  }
  const float off_axis = (OnCeiling() ? 1 - y : y) * kPi / 2;
  return {std::sin(off_axis), {0, 0, std::cos(off_axis)}};
}

Direction Projection::Sum(WindowPoint point) const {
  const Row row = RowAt(point.y);
  return row.scale * ColumnAt(point.x) + row.offset;
}

std::optional<Direction> Projection::Look(WindowPoint point) const {
  if (point.x < 0 || point.x > 1 || point.y < 0 || point.y > 1) return std::nullopt;
  if (kind_ != ViewKind::kCircle) return Normalised(Sum(point));
  const CirclePoint in_box = {point.x, point.y};
  return InCircle(in_box) ? std::optional(DirectionOf(in_box)) : std::nullopt;
}

Border Projection::BorderSeen() const {
  Border border;
  for (int i = 0; i < kPointsPerEdge; ++i) {
    const float along = static_cast<float>(i) / kPointsPerEdge;
    const WindowPoint edges[] = {{along, 0}, {1, along}, {1 - along, 1}, {0, 1 - along}};
    for (int edge = 0; edge < 4; ++edge) {
      Direction d = Sum(edges[edge]);
      d.z = std::max(d.z, 0.0f);
      border[edge * kPointsPerEdge + i] = PointOf(Normalised(d));
    }
  }
  return border;
}

WindowPoint Projection::Find(Direction d) const {
  if (kind_ == ViewKind::kCircle) return {PointOf(d).u, PointOf(d).v};
  if (kind_ == ViewKind::kHalfSphere) {
    return {std::atan2(d.x, d.z) / kPi + 0.5f, std::atan2(d.y, std::hypot(d.x, d.z)) / kPi + 0.5f};
  }
  const float turns = std::remainder(std::atan2(d.x, OnCeiling() ? -d.y : d.y) - scan_, 2 * kPi) / (2 * kPi);
  const float to_rim = std::atan2(std::hypot(d.x, d.y), d.z) * 2 / kPi;
  return {turns * Period() + 0.5f, OnCeiling() ? 1 - to_rim : to_rim};
}

}  // namespace tessel
