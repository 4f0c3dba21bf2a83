// The state that the steps of the motion-flow engine share.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <span>

#include "picture/motion_flow/engine.h"

namespace tessel {

// Half the motion from the later picture back to the earlier one, in whole luma pixels. The new picture shows at p what
// the earlier picture shows at p + v and the later one at p - v.
struct MotionVector {
  int32_t x = 0;
  int32_t y = 0;

  friend bool operator==(MotionVector, MotionVector) = default;
  friend MotionVector operator+(MotionVector a, MotionVector b) { return {a.x + b.x, a.y + b.y}; }
  friend MotionVector operator-(MotionVector a, MotionVector b) { return {a.x - b.x, a.y - b.y}; }
  friend MotionVector operator*(MotionVector v, int32_t factor) { return {v.x * factor, v.y * factor}; }
  friend MotionVector operator/(MotionVector v, int32_t divisor) { return {v.x / divisor, v.y / divisor}; }

  int32_t Length() const { return std::abs(x) + std::abs(y); }
  ptrdiff_t Offset(int32_t stride) const { return ptrdiff_t{y} * stride + x; }
  MotionVector Within(MotionVector reach) const {
    return {std::clamp(x, -reach.x, reach.x), std::clamp(y, -reach.y, reach.y)};
  }
};

// The state of an engine. Motion is detected only in the band, the middle part of the picture that consists of complete
// rows of macroblocks. Only the interior of the band is searched. Its border, which is two columns wide and one row
// high, gets the vectors of the neighbouring macroblocks.
struct MotionFlowContext {
  static constexpr int32_t kBlock = 16;
  static constexpr int32_t kBorderColumns = 2, kBorderRows = 1;

  // Computed for the band of each picture.
  struct Digest {
    uint32_t* integral = nullptr;  // luma sums above and to the left, modulo 2^32; width + 1 per line
    uint8_t* quarter = nullptr;    // every fourth sample of every fourth line
    int64_t total = 0;             // the sum of the band's luma
  };
  // Statistics of macroblocks with large vectors.
  struct LargeVectors {
    int32_t count = 0;
    int64_t x_sum = 0;
    int64_t y_sum = 0;
  };

  int32_t Columns() const { return width / kBlock; }
  int32_t Rows() const { return band_height / kBlock; }
  int32_t BandTop() const { return (height - band_height) / 2; }
  int32_t IntegralStride() const { return width + 1; }
  const uint8_t* Band(const MotionFlowPlanes& picture) const { return picture.luma + ptrdiff_t{BandTop()} * width; }
  MotionVector* VectorAt(int32_t x, int32_t y) const { return &field[y / kBlock * Columns() + x / kBlock]; }

  int32_t width = 0;
  int32_t height = 0;
  int32_t band_height = 0;
  int32_t poor_block_limit = 0;

  // The following members are kept from one pair of pictures to the next.
  bool first_pair = true;
  Digest earlier;
  Digest later;
  std::span<MotionVector> field;  // one for each macroblock, row by row
  MotionVector global;
  uint32_t random_state = 1;

  // The following members are valid only for the current pair.
  MotionFlowIo io;
  int32_t poor_blocks = 0;
  bool abandoned = false;
  LargeVectors large;
};

// Returns the sum of absolute differences of two blocks that are 32 samples wide. Written so that compilers emit
// psadbw.
template <int kLines, int kLineStep>
int32_t Sad32(const uint8_t* a, const uint8_t* b, ptrdiff_t stride) {
  int32_t sum = 0;
  for (int line = 0; line < kLines; ++line) {
    const ptrdiff_t start = line * kLineStep * stride;
#pragma GCC unroll 1
    for (int x = 0; x < 32; ++x) sum += std::abs(a[start + x] - b[start + x]);
  }
  return sum;
}
inline constexpr auto MOTIONFLOW_Sad32x32 = &Sad32<32, 1>;
inline constexpr auto MOTIONFLOW_SadWindow = &Sad32<12, 2>;

// The best vector of a superblock whose macroblocks are then searched separately.
struct SuperblockMatch {
  MotionVector vector;
  int32_t cost = 0;
  int32_t area = 0;
};

// The steps for each pair of pictures, in order. MOTIONFLOW_RefineMacroblock is called by MOTIONFLOW_SearchBlocks.
void MOTIONFLOW_GlobalSearch(MotionFlowContext& context);
void MOTIONFLOW_SearchBlocks(MotionFlowContext& context);
int32_t MOTIONFLOW_RefineMacroblock(MotionFlowContext& context, int32_t x, int32_t y,
                                    const SuperblockMatch& superblock);
void MOTIONFLOW_DominantVector(MotionFlowContext& context);
void MOTIONFLOW_Synthesize(const MotionFlowContext& context);

}  // namespace tessel
