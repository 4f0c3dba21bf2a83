// Finds the motion that the whole picture shares, such as a pan. It is the prediction for the vectors of all
// superblocks.
#include <array>

#include "picture/motion_flow/context.h"

namespace tessel {
namespace {

constexpr int32_t kLargestUnsearchedSide = 400;
constexpr int32_t kLongestSlowVector = 5;  // the block search finds motion up to this length by itself
constexpr int32_t kAgreement = 5;          // limit for the differences between vectors that agree
constexpr int32_t kRegionRoom = 33;        // the side of a region, 32 samples, plus one
constexpr MotionVector kRegionReach{32, 24};
constexpr int32_t kLargestRandom = 32767;

using Displacements = std::array<MotionVector, 4>;  // of the regions, in samples of the quarter pictures

// Returns by how much the displacement of the region at `corner` differs from the predicted one.
MotionVector MatchRegion(const MotionFlowContext& context, MotionVector corner) {
  const int32_t width = context.width / 4, height = context.band_height / 4;
  const MotionVector predicted = corner - context.global * 2 / 4;
  const MotionVector low{std::max(predicted.x - width + kRegionRoom, -kRegionReach.x),
                         std::max(predicted.y - height + kRegionRoom, -kRegionReach.y)};
  const MotionVector high{std::min(predicted.x, kRegionReach.x), std::min(predicted.y, kRegionReach.y)};
  const uint8_t* const region = context.earlier.quarter + corner.Offset(width);
  MotionVector best;
  int32_t best_cost = INT32_MAX;
  for (MotionVector d = low; d.y < high.y; ++d.y) {
    for (d.x = low.x; d.x < high.x; ++d.x) {
      const int32_t cost = MOTIONFLOW_Sad32x32(region, context.later.quarter + (predicted - d).Offset(width), width);
      if (cost >= best_cost) continue;
      best_cost = cost;
      best = d;
    }
  }
  return best;
}

MotionVector Spread(const Displacements& found, MotionVector around) {
  MotionVector spread;
  for (const MotionVector d : found) spread = spread + MotionVector{std::abs(d.x - around.x), std::abs(d.y - around.y)};
  return spread;
}

// Returns the mean of the displacements if all regions agree, otherwise zero. Used for the first pair, whose motion
// can't be predicted.
MotionVector AgreedMean(const Displacements& found) {
  const MotionVector mean = (found[0] + found[1] + found[2] + found[3]) / 4;
  const MotionVector spread = Spread(found, mean);
  return spread.x < kAgreement && spread.y < kAgreement ? mean : MotionVector{};
}

MotionVector Median(const Displacements& found) {
  return std::ranges::min(found, {}, [&](MotionVector d) { return Spread(found, d).Length(); });
}

// Returns a random vector of the field. The engine has its own generator, because that of the C library belongs to the
// application.
MotionVector DrawVector(MotionFlowContext& context) {
  context.random_state = context.random_state * 1103515245 + 12345;
  const uint64_t random = (context.random_state >> 16) & kLargestRandom;
  const uint64_t count = context.field.size();
  return context.field[std::min(random * count / kLargestRandom, count - 1)];
}

}  // namespace

void MOTIONFLOW_GlobalSearch(MotionFlowContext& context) {
  if (context.width <= kLargestUnsearchedSide || context.band_height <= kLargestUnsearchedSide) return;
  if (!context.first_pair && context.global.Length() <= kLongestSlowVector) return;
  const int32_t width = context.width / 4, height = context.band_height / 4;
  const int32_t left = width / 4, right = width - left - kRegionRoom;
  const int32_t top = height / 4, bottom = height - top - kRegionRoom;
  const Displacements found = {MatchRegion(context, {left, top}), MatchRegion(context, {right, top}),
                               MatchRegion(context, {left, bottom}), MatchRegion(context, {right, bottom})};
  context.global = context.global + (context.first_pair ? AgreedMean(found) : Median(found)) * 2;
}

// Finds the global vector by random sample consensus. It is the mean of the largest group of random vectors that agree
// with one of several randomly drawn candidates.
void MOTIONFLOW_DominantVector(MotionFlowContext& context) {
  const auto vectors = static_cast<int32_t>(context.field.size());
  const int32_t hypotheses = std::max(vectors / 250, 10), samples = std::max(vectors / 30, 50);
  int32_t best_count = 0;
  for (int32_t hypothesis = 0; hypothesis < hypotheses; ++hypothesis) {
    const MotionVector seed = DrawVector(context);
    MotionVector sum = seed;
    int32_t count = 1;
    for (int32_t sample = 0; sample < samples; ++sample) {
      const MotionVector drawn = DrawVector(context);
      if ((drawn - seed).Length() >= kAgreement) continue;
      sum = sum + drawn;
      ++count;
    }
    if (count <= best_count) continue;
    best_count = count;
    context.global = sum / count;
  }
}

}  // namespace tessel
