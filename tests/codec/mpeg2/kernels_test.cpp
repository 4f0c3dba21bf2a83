// Compares every kernel of every set with the portable one.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>
#include <vector>

#include "codec/common/cpu_features.h"
#include "codec/mpeg2/mpeg2_kernels.h"

namespace tessel::test::mpeg2 {
namespace {

constexpr int kStride = 40;
using Samples = std::array<uint8_t, 52 * kStride>;

class Mpeg2KernelSet : public testing::TestWithParam<uint32_t> {
 protected:
  Samples Random() {
    Samples samples;
    const bool extreme = random_() % 2;
    for (uint8_t& sample : samples) sample = static_cast<uint8_t>(extreme ? random_() % 3 - 1 : random_());
    return samples;
  }

  // Adds the first `count` of six blocks to the picture. If `count` is -1, writes all six with Mpeg2IdctPut. The blocks
  // are placed one below the other, the first two interleaved like fields.
  static Samples Transform(const Mpeg2Kernels& kernels, std::vector<int16_t> blocks, Samples picture, int count) {
    BlockPlaces places;
    for (int k = 0; k < 6; ++k) {
      places[k] = {&picture[(k < 2 ? k : 8 * k) * kStride + k], k < 2 ? 2 * kStride : kStride};
    }
    std::vector<int16_t> left = blocks;
    const int blocks_done = count < 0 ? 6 : count;
    std::fill_n(left.begin(), 64 * blocks_done, 0);
    (count < 0 ? kernels.Mpeg2IdctPut : kernels.Mpeg2IdctAdd)(blocks.data(), places.data(), blocks_done);
    EXPECT_EQ(blocks, left);
    return picture;
  }

  const Mpeg2Kernels portable_ = Mpeg2KernelsFor(0), set_ = Mpeg2KernelsFor(GetParam());
  std::mt19937 random_{1};
};

TEST_P(Mpeg2KernelSet, PredictsLikeThePortableSet) {
  using K = Mpeg2Kernels;
  for (const auto slot : {&K::Mpeg2ChromaMcPut, &K::Mpeg2LumaMcPut, &K::Mpeg2LumaMcAvg, &K::Mpeg2ChromaMcAvg}) {
    for (int round = 0; round < 128; ++round) {
      const Samples source = Random();
      Samples expected = Random(), got = expected;
      const int rows = 1 + round / 4 % 16, half_x = round & 1, half_y = round & 2;
      (portable_.*slot)(&source[round % 7], &expected[3], kStride, rows, half_x, half_y);
      (set_.*slot)(&source[round % 7], &got[3], kStride, rows, half_x, half_y);
      ASSERT_EQ(got, expected) << round;
    }
  }
}

TEST_P(Mpeg2KernelSet, TransformsLikeTheOtherVectorSetsAndWithinOneOfThePortableSet) {
  for (int round = 0; round < 200; ++round) {
    std::vector<int16_t> blocks(6 * 64);
    for (int i = 0; i < 60; ++i) blocks[random_() % blocks.size()] = static_cast<int16_t>(random_() % 400 - 200);
    const Samples picture = Random();
    const int count = round % 8 - 1;
    const Samples got = Transform(set_, blocks, picture, count);
    ASSERT_EQ(got, Transform(Mpeg2KernelsFor(kCpuSse2), blocks, picture, count));
    ASSERT_TRUE(std::ranges::equal(got, Transform(portable_, blocks, picture, count),
                                   [](int a, int b) { return std::abs(a - b) <= 1; }));
  }
}

TEST_P(Mpeg2KernelSet, RoundsDifferentlyFromThePortableSet) {
  struct Case {
    int place, value;
    int portable, vector;  // first sample of row 3, from the portable set and from the vector sets
  };
  for (const Case& c : {Case{0, 0, 128, 128},
                        {0, 100, 141, 140},
                        {0, 101, 141, 141},
                        {0, 4, 129, 128},
                        {1, 100, 145, 145},
                        {0, 2047, 255, 255}}) {
    std::vector<int16_t> blocks(6 * 64);
    blocks[c.place] = static_cast<int16_t>(c.value);
    EXPECT_EQ(Transform(portable_, blocks, {}, -1)[3 * 2 * kStride], c.portable) << c.value;
    EXPECT_EQ(Transform(set_, blocks, {}, -1)[3 * 2 * kStride], c.vector) << c.value;
  }
}

INSTANTIATE_TEST_SUITE_P(Features, Mpeg2KernelSet,
                         testing::Values(kCpuMmx, kCpuMmx | kCpuSse, kCpuMmx | kCpuSse | kCpuSse2));

}  // namespace
}  // namespace tessel::test::mpeg2
