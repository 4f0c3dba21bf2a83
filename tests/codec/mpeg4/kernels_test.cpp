// Compares every kernel of every set with the portable one, and tests the deblocking filters on known lines.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "codec/common/cpu_features.h"
#include "codec/mpeg4/kernels/mpeg4_kernels.h"

namespace tessel {
namespace {

constexpr int kPitch = 48, kMiddle = 12 * kPitch + 12;
using Plane = std::array<uint8_t, kPitch * kPitch>;
using Blocks = std::array<int16_t, 6 * 64>;
using Table = Mpeg4KernelTable;

const Table kPortable = Mpeg4KernelsFor(0);

class Mpeg4Kernels : public testing::TestWithParam<uint32_t> {
 protected:
  int Roll(int min, int max) { return std::uniform_int_distribution(min, max)(random_); }

  // Returns random samples, whose contrast ranges from nearly flat to black and white.
  Plane Samples() {
    const int middle = Roll(0, 255), spread = 1 << Roll(0, 11);
    Plane plane;
    for (uint8_t& sample : plane)
      sample = static_cast<uint8_t>(std::clamp(middle + Roll(0, spread) - spread / 2, 0, 255));
    return plane;
  }

  // Runs call(table, dst) with this set and the portable one. Returns whether the results are equal within the
  // tolerance.
  template <typename Call>
  bool Agree(Call call, int tolerance = 0) {
    Plane ours = before_, theirs = before_;
    call(set_, &ours[kMiddle]);
    call(kPortable, &theirs[kMiddle]);
    return std::ranges::equal(ours, theirs, [&](int a, int b) { return std::abs(a - b) <= tolerance; });
  }

  const Table set_ = Mpeg4KernelsFor(GetParam());
  std::minstd_rand random_{1};
  Plane before_{};
};

TEST_P(Mpeg4Kernels, PredictAndFilterLikeThePortableSet) {
  for (int round = 0; round < 500; ++round) {
    before_ = Samples();
    const Plane plane = Samples();
    const uint8_t* const src = &plane[kMiddle];
    const bool flag = Roll(0, 1);
    const int dx = Roll(-8, 8), dy = Roll(-8, 8), quantiser = Roll(1, 31), width = Roll(1, 30), height = Roll(1, 12);
    for (const auto slot : {&Table::Mpeg4Copy8x8, &Table::Mpeg4Average8x8}) {
      ASSERT_TRUE(Agree([&](const Table& t, uint8_t* dst) { (t.*slot)(dst, src, kPitch); }));
    }
    for (const auto slot : {&Table::Mpeg4HalfpelMc8x8Put, &Table::Mpeg4HalfpelMc8x8Avg, &Table::Mpeg4HalfpelMc16x16Put,
                            &Table::Mpeg4HalfpelMc16x16Avg, &Table::Mpeg4FieldMc8x4Put, &Table::Mpeg4FieldMc8x4Avg}) {
      ASSERT_TRUE(Agree([&](const Table& t, uint8_t* dst) { (t.*slot)(dst, src, dx, dy, kPitch, flag); }));
    }
    for (const auto slot : {&Table::Mpeg4QpelPut, &Table::Mpeg4QpelAvg}) {
      for (int pass = 0; pass < 12; ++pass) {
        ASSERT_TRUE(Agree([&](const Table& t, uint8_t* dst) { (*(t.*slot))[pass](dst, src, 16, kPitch, flag); }))
            << pass;
      }
    }
    for (const auto slot : {&Table::Mpeg4DeblockHorizontalEdge, &Table::Mpeg4DeblockVerticalEdge}) {
      ASSERT_TRUE(Agree([&](const Table& t, uint8_t* dst) { (t.*slot)(dst, kPitch, quantiser, flag); }));
    }
    ASSERT_TRUE(Agree([&](const Table& t, uint8_t* dst) {
      t.Mpeg4DeinterlaceFrame(src, src + kPitch, dst, width, height, 2 * kPitch, kPitch, flag);
    }));
  }
}

TEST_P(Mpeg4Kernels, DequantiseExactlyAndTransformWithinOne) {
  for (int round = 0; round < 500; ++round) {
    Blocks ours;
    const int max_level = (1 << Roll(1, 15)) - 1, qp = Roll(1, 31);
    for (int16_t& level : ours) level = static_cast<int16_t>(Roll(-max_level - 1, max_level));
    Blocks theirs = ours;
    set_.Mpeg4DequantIntraH263(ours.data(), qp, {46, 25}, nullptr);
    kPortable.Mpeg4DequantIntraH263(theirs.data(), qp, {46, 25}, nullptr);
    ASSERT_EQ(ours, theirs);

    before_ = Samples();
    for (int16_t& coefficient : ours) coefficient = static_cast<int16_t>(Roll(-60, 60));
    for (const auto slot : {&Table::Mpeg4IdctPut, &Table::Mpeg4IdctAdd}) {
      const auto transform = [&](const Table& t, uint8_t* dst) {
        Blocks blocks = ours;
        const BlockPlace places[] = {{dst, kPitch}, {dst + 8, 2 * kPitch}};
        (t.*slot)(blocks.data(), places, 2);
        EXPECT_EQ(std::count(&blocks[0], &blocks[128], 0), 128);
      };
      ASSERT_TRUE(Agree(transform, 1));
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Sets, Mpeg4Kernels, testing::Values(kCpuMmx, kCpuMmx | kCpuSse, kCpuMmx | kCpuSse | kCpuSse2));

TEST(Mpeg4Deblocking, SelectsTheFilterForEachLine) {
  using Line = std::array<uint8_t, 10>;
  struct Case {
    const char* name;
    int quantiser;
    bool smooth;
    Line before, after;
  };
  const Line detail = {10, 12, 14, 16, 18, 30, 32, 34, 36, 38};
  const Case cases[] = {
      {"flat", 5, false, {0, 0, 0, 0, 0, 8, 8, 8, 8, 8}, {0, 1, 1, 2, 3, 5, 6, 7, 8, 8}},
      {"flat, but with a high step", 4, false, {0, 0, 0, 0, 0, 8, 8, 8, 8, 8}, {0, 0, 0, 0, 0, 8, 8, 8, 8, 8}},
      {"detail", 13, false, detail, {10, 12, 14, 16, 20, 28, 32, 34, 36, 38}},
      {"detail, but with a high step", 12, false, detail, detail},
      {"smoothed", 10, true, detail, {10, 12, 14, 16, 20, 27, 32, 34, 36, 38}},
      {"smoothed up to the step", 9, true, detail, {10, 12, 14, 15, 18, 30, 32, 34, 36, 38}},
  };
  for (const Case& c : cases) {
    std::array<Line, 8> lines;
    lines.fill(c.before);
    kPortable.Mpeg4DeblockVerticalEdge(reinterpret_cast<uint8_t*>(&lines) + 5, sizeof(Line), c.quantiser, c.smooth);
    EXPECT_EQ(lines[7], c.after) << c.name;
  }
}

}  // namespace
}  // namespace tessel
