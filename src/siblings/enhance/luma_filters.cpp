// The loops over a row have no branches and use types as narrow as possible, so that the compiler can vectorise most of
// them.
#include "siblings/enhance/luma_filters.h"

#include <cstdlib>
#include <cstring>

namespace tessel {
namespace {

constexpr int kLargestRadius = 15;
constexpr int kBlock = 8;
constexpr int kReach = 3;  // how many samples on each side of a block's edge are smoothed

// Divides the scratch memory into two rows of sums and a copy of the plane with a margin on both sides.
class Scratch {
 public:
  static int Columns(int width) { return width + 2 * kLargestRadius + 1; }

  Scratch(const Plane& plane, int margin, void* memory)
      : running_sums(static_cast<uint32_t*>(memory)),
        column_sums(running_sums + Columns(plane.width)),
        copy_{reinterpret_cast<uint8_t*>(column_sums + Columns(plane.width)) + margin, plane.width, plane.height,
              Columns(plane.width)} {
    for (int y = 0; y < plane.height; ++y) {
      uint8_t* const row = copy_.Row(y);
      std::memcpy(row, plane.Row(y), plane.width);
      std::memset(row - margin, row[0], margin);
      std::memset(row + plane.width, row[plane.width - 1], margin);
    }
  }

  const uint8_t* Row(int y) const { return copy_.Row(std::clamp(y, 0, copy_.height - 1)); }

  uint32_t* const running_sums;
  uint32_t* const column_sums;

 private:
  const Plane copy_;
};

uint8_t Distance(uint8_t a, uint8_t b) { return std::max(a, b) - std::min(a, b); }

// Returns the first block edge that has enough samples before it, in a plane that begins at `origin` in the picture.
int FirstEdge(uint32_t origin) {
  const int edge = kBlock - static_cast<int>(origin % kBlock);
  return edge < kReach ? edge + kBlock : edge;
}

// Smooths block edges at `count` places that are kAlong samples apart. `first` is the first sample after the edge,
// `across` the distance to the next sample across the edge.
template <int kAlong>
void SmoothEdge(uint8_t* first, ptrdiff_t across, int count, uint8_t largest_step) {
  const uint8_t largest_beside = largest_step / 4;
#pragma GCC ivdep  // no two places share a sample
  for (int i = 0; i < count; ++i) {
    uint8_t* const after = first + i * kAlong;
    uint8_t* const before = after - across;
    const bool flat = (Distance(*before, *after) <= largest_step) &
                      (std::max(Distance(before[-across], *before), Distance(after[across], *after)) <= largest_beside);
    const auto step = static_cast<int16_t>((*after - *before) * flat);
    for (int away = 0; away < kReach; ++away) {
      const auto share = static_cast<int16_t>(static_cast<int16_t>(step * (kReach - away) + 4 - (step > 0)) >> 3);
      before[-away * across] = ClampedSample<int16_t>(before[-away * across] + share);
      after[away * across] = ClampedSample<int16_t>(after[away * across] - share);
    }
  }
}

}  // namespace

size_t FilterScratchBytes(int width, int height) { return Scratch::Columns(width) * (2 * sizeof(uint32_t) + height); }

void SmoothBlocks(const Plane& luma, uint32_t left, uint32_t top, int strength) {
  const auto largest_step = static_cast<uint8_t>(strength / 2);
  const int first_x = FirstEdge(left), upright_edges = (luma.width - kReach - first_x + kBlock) / kBlock;
  for (int y = 0; y < luma.height && upright_edges > 0; ++y) {
    SmoothEdge<kBlock>(luma.Row(y) + first_x, 1, upright_edges, largest_step);
  }
  for (int y = FirstEdge(top); y + kReach <= luma.height; y += kBlock) {
    SmoothEdge<1>(luma.Row(y), luma.pitch, luma.width, largest_step);
  }
}

void ReduceNoise(const Plane& luma, int strength, void* scratch) {
  const Scratch plain(luma, 1, scratch);
  const auto farthest = static_cast<uint8_t>(strength / 4);
  for (int y = 0; y < luma.height; ++y) {
    const uint8_t* const rows[] = {plain.Row(y - 1), plain.Row(y), plain.Row(y + 1)};
    uint8_t* __restrict const target = luma.Row(y);
    for (int x = 0, width = luma.width; x < width; ++x) {
      const uint8_t centre = rows[1][x];
      uint16_t sum = 4;  // rounds the division by 9
      for (const uint8_t* const row : rows) {
        for (int beside = -1; beside <= 1; ++beside) {
          const uint8_t sample = row[x + beside];
          sum += Distance(sample, centre) > farthest ? centre : sample;
        }
      }
      target[x] = static_cast<uint8_t>(sum / 9);
    }
  }
}

// Amplifies the difference between each sample and the mean of the box around it, if it exceeds the threshold. The sums
// of the boxes are updated from row to row and from column to column, so the time does not depend on the radius.
void Sharpen(const Plane& luma, int strength, int radius, int threshold, void* scratch) {
  const Scratch plain(luma, radius, scratch);
  const int side = 2 * radius + 1, columns = luma.width + 2 * radius;
  const float share = 1.0f / static_cast<float>(side * side), gain = static_cast<float>(strength) / 64;
  uint32_t* __restrict const column_sums = plain.column_sums;
  uint32_t* __restrict const running_sums = plain.running_sums;

  std::fill_n(column_sums, columns, 0);
  for (int y = -radius; y <= radius; ++y) {
    const uint8_t* const row = plain.Row(y) - radius;
    for (int x = 0; x < columns; ++x) column_sums[x] += row[x];
  }
  for (int y = 0; y < luma.height; ++y) {
    uint32_t sum = running_sums[0] = 0;
    for (int x = 0; x < columns; ++x) running_sums[x + 1] = sum += column_sums[x];

    const uint8_t* const row = plain.Row(y);
    uint8_t* __restrict const target = luma.Row(y);
    for (int x = 0, width = luma.width; x < width; ++x) {
      const auto box = static_cast<int32_t>(running_sums[x + side] - running_sums[x]);
      const int32_t detail = row[x] * side * side - box;  // multiplied by the number of samples in the box
      const float more = static_cast<float>(std::abs(detail) > threshold * side * side ? detail : 0) * (share * gain);
      target[x] = ClampedSample(static_cast<int16_t>(static_cast<float>(row[x]) + more + 0.5f));
    }

    const uint8_t *const leaving = plain.Row(y - radius) - radius, *const coming = plain.Row(y + radius + 1) - radius;
    for (int x = 0; x < columns; ++x) column_sums[x] += coming[x] - leaving[x];
  }
}

}  // namespace tessel
