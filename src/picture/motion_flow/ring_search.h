// The search pattern for superblocks and macroblocks. It tries a hexagon around a prediction, then widening rings, and
// finally a cross around the best vector.
#pragma once

#include <initializer_list>

#include "picture/motion_flow/context.h"

namespace tessel {

struct SearchWindow {
  // The window extends by `range` to each side of `around`, but not beyond `reach`.
  SearchWindow(MotionVector around, MotionVector range, MotionVector reach)
      : centre(around), low((around - range).Within(reach)), high((around + range).Within(reach)) {}

  MotionVector centre;  // may be outside the window
  MotionVector low;
  MotionVector high;
};

enum class HighEdge { kOutside, kInside };  // whether the vectors on the high edges of a window are tried

struct Match {
  MotionVector vector;
  int32_t cost = INT32_MAX;
};

// Keeps the best of the vectors that it tries. Each of the Try functions returns true if the search can end, because
// the best vector is now good enough.
template <HighEdge kHighEdge, class Cost>
class RingSearch {
 public:
  RingSearch(const SearchWindow& window, const Cost& cost, int32_t good_enough, Match start)
      : window_(window), cost_(cost), good_enough_(good_enough), best_(start) {}

  Match Best() const { return best_; }

  // The edges and the middle of the box around the hexagon.
  int32_t Left() const { return std::max(window_.centre.x - 2, window_.low.x); }
  int32_t Right() const { return std::min(window_.centre.x + 2, window_.high.x); }
  int32_t Top() const { return std::max(window_.centre.y - 1, window_.low.y); }
  int32_t Bottom() const { return std::min(window_.centre.y + 1, window_.high.y); }
  MotionVector Middle() const { return {(Left() + Right() + 1) / 2, (Top() + Bottom() + 1) / 2}; }

  bool Try(MotionVector v) {
    constexpr int32_t kBeyond = kHighEdge == HighEdge::kInside;
    if (v.x < window_.low.x || v.y < window_.low.y) return false;
    if (v.x >= window_.high.x + kBeyond || v.y >= window_.high.y + kBeyond) return false;
    const int32_t cost = cost_(v);
    if (cost >= best_.cost) return false;
    best_ = {v, cost};
    return cost <= good_enough_;
  }

  bool TryAround(MotionVector origin, std::initializer_list<MotionVector> steps) {
    return std::ranges::any_of(steps, [&](MotionVector step) { return Try(origin + step); });
  }

  bool TryRow(int32_t y, int32_t first_x, int32_t last_x, int32_t step) {
    for (int32_t x = first_x; step > 0 ? x <= last_x : x >= last_x; x += step) {
      if (Try({x, y})) return true;
    }
    return false;
  }

  bool TryAboveAndBelow(int32_t x) { return TryAround({x, window_.centre.y}, {{0, -2}, {0, 2}}); }

  bool TryRings(int32_t rings) {
    for (int32_t ring = 0; ring < rings; ++ring) {
      const int32_t m = 2 + 2 * ring, k = 2 + ring;
      if (TryAround(window_.centre, {{-2 * m, -k}, {2 * m, -k}, {-2 * m, 0}, {2 * m, 0}, {-2 * m, k}, {2 * m, k}}) ||
          TryAround(window_.centre, {{0, -2 * k}, {0, 2 * k}, {-m, -k}, {m, -k}, {-m, k}, {m, k}})) {
        return true;
      }
    }
    return false;
  }

  bool TryCross() { return TryAround(best_.vector, {{-1, 0}, {1, 0}, {0, -1}, {0, 1}}); }

 private:
  const SearchWindow window_;
  const Cost& cost_;
  const int32_t good_enough_;
  Match best_;
};

}  // namespace tessel
