// Finds the vector of a single macroblock by comparing every second line of a window of 32 x 24 samples around it.
#include "picture/motion_flow/ring_search.h"

namespace tessel {
namespace {

constexpr int32_t kBlock = MotionFlowContext::kBlock;
constexpr int32_t kFirstX = MotionFlowContext::kBorderColumns * kBlock;  // the corner of the interior
constexpr int32_t kFirstY = MotionFlowContext::kBorderRows * kBlock;

constexpr int32_t kGoodCost = 1024;
constexpr int32_t kPoorCost = 10240;
constexpr int32_t kFairCost = 7000;  // a neighbour's vector is only replaced by one whose cost is below this

// Calculates the cost of a vector for one macroblock.
class WindowSad {
 public:
  WindowSad(const MotionFlowContext& context, int32_t x, int32_t y)
      : stride_(context.width),
        earlier_(context.Band(context.io.earlier) + MotionVector{x - 8, y - 4}.Offset(stride_)),
        later_(context.Band(context.io.later) + MotionVector{x - 8, y - 4}.Offset(stride_)),
        reach_{std::min(x - 8, context.width - x - 24), std::min(y - 8, context.band_height - y - 24)} {}

  int32_t operator()(MotionVector v) const {
    return MOTIONFLOW_SadWindow(earlier_ + v.Offset(stride_), later_ - v.Offset(stride_), stride_);
  }
  MotionVector Reach() const { return reach_; }  // how far the window may move in each direction

 private:
  const int32_t stride_;
  const uint8_t* const earlier_;
  const uint8_t* const later_;
  const MotionVector reach_;
};

struct Neighbours {
  // Returns the sum of the distances between `v` and the vectors of the three upper neighbours.
  int32_t Distance(MotionVector v) const {
    return (above_left - v).Length() + (above - v).Length() + (above_right - v).Length();
  }

  MotionVector above_left, above, above_right, left;
};

// Returns the limit of the horizontal search range, which is twice that of the vertical one. The better the prediction
// seems, the lower it is.
int32_t SearchExtent(MotionVector prediction, const Neighbours& near, const SuperblockMatch& superblock) {
  const int32_t distance = near.Distance(prediction);
  if (distance < 6 || prediction.Length() < 4 || superblock.cost < superblock.area / 2) return 2;
  if (distance < 12 || superblock.cost < 2 * superblock.area) return 4;
  return superblock.vector.Length() < 12 || superblock.cost < 4 * superblock.area ? 8 : 16;
}

Match MOTIONFLOW_RingSearchMacroblock(const SearchWindow& window, const WindowSad& cost, int32_t extent) {
  RingSearch<HighEdge::kInside, WindowSad> search(window, cost, kGoodCost, {});
  const int32_t left = search.Left(), right = search.Right();
  const bool found = search.TryRow(search.Middle().y, left, right, 2) ||
                     search.TryRow(search.Top(), left + 1, right - 1, 2) ||
                     search.TryRow(search.Bottom(), left + 1, right - 1, 2) ||
                     search.TryAboveAndBelow(window.centre.x) || search.TryRings(extent / 4);
  if (!found) search.TryCross();
  return search.Best();
}

Match SearchPrediction(const WindowSad& cost, const Neighbours& near, const SuperblockMatch& superblock) {
  const MotionVector prediction = superblock.vector.Within(cost.Reach());
  const int32_t extent = SearchExtent(prediction, near, superblock);
  const MotionVector range{near.above.x == prediction.x && near.left.x == prediction.x ? 2 : extent,
                           near.above.y == prediction.y && near.left.y == prediction.y ? 1 : extent / 2};
  return MOTIONFLOW_RingSearchMacroblock({prediction, range, cost.Reach()}, cost, extent);
}

// Also tries vectors near zero, because an object may stand still in front of a moving background. The faster the
// neighbours move, the less likely that is.
Match SearchZeroMotion(const WindowSad& cost, const Neighbours& near, Match best) {
  const int32_t motion = near.Distance({});
  const int32_t doubt = motion > 50 ? 10 : motion >= 16 ? 2 : 1;
  for (MotionVector v{0, -1}; v.y <= 1; ++v.y) {
    for (v.x = -2; v.x <= 2 && best.cost > kGoodCost; ++v.x) {
      if (const int32_t weighed = doubt * cost(v); weighed < best.cost) best = {v, weighed};
    }
  }
  return best;
}

Match TryNeighbour(const WindowSad& cost, MotionVector of_neighbour, Match best) {
  const MotionVector v = of_neighbour.Within(cost.Reach());
  if (v == best.vector) return best;
  const int32_t its_cost = cost(v);
  return its_cost < best.cost ? Match{v, its_cost} : best;
}

void OfferToNeighbour(MotionFlowContext& context, int32_t x, int32_t y, MotionVector found) {
  const WindowSad cost(context, x, y);
  MotionVector& stored = *context.VectorAt(x, y);
  const MotionVector offered = found.Within(cost.Reach());
  if (stored == offered) return;
  const int32_t offered_cost = cost(offered);
  if (offered_cost < kFairCost && offered_cost < cost(stored.Within(cost.Reach()))) stored = offered;
}

}  // namespace

int32_t MOTIONFLOW_RefineMacroblock(MotionFlowContext& context, int32_t x, int32_t y,
                                    const SuperblockMatch& superblock) {
  MotionVector* const entry = context.VectorAt(x, y);
  const MotionVector* const above = entry - context.Columns();
  const Neighbours near{above[-1], above[0], above[1], entry[-1]};
  const WindowSad cost(context, x, y);

  Match best = SearchZeroMotion(cost, near, SearchPrediction(cost, near, superblock));
  if (best.cost > kGoodCost) {
    if (y + kBlock < context.band_height - kFirstY) best = TryNeighbour(cost, near.above, best);
    if (x + kBlock < context.width - kFirstX) best = TryNeighbour(cost, near.left, best);
    if (y > kFirstY) OfferToNeighbour(context, x, y - kBlock, best.vector);
    if (x > kFirstX) OfferToNeighbour(context, x - kBlock, y, best.vector);
  }
  *entry = best.vector;
  if (best.cost > kPoorCost && ++context.poor_blocks > context.poor_block_limit) context.abandoned = true;
  return best.cost;
}

}  // namespace tessel
