#include "codec/avc/kernels/kernel_test.h"

namespace tessel {
namespace {

using Planes = KernelTest;

TEST_P(Planes, ExtendBorders) {
  struct Case {
    const char* name;
    AvcPadFn AvcPadTable::*pad;
    int rows;
    int source;  // 0: the row's own edge; else where the copied row lies from the first one
    int unit;    // bytes that repeat
  };
  constexpr Case kCases[] = {
      {"AvcPadLumaSides", &AvcPadTable::AvcPadLumaSides, 16, 0, 1},
      {"AvcPadChromaSides", &AvcPadTable::AvcPadChromaSides, 8, 0, 2},
      {"AvcPadLumaTop", &AvcPadTable::AvcPadLumaTop, 20, 20, 0},
      {"AvcPadChromaTop", &AvcPadTable::AvcPadChromaTop, 10, 10, 0},
      {"AvcPadLumaBottom", &AvcPadTable::AvcPadLumaBottom, 20, -1, 0},
      {"AvcPadChromaBottom", &AvcPadTable::AvcPadChromaBottom, 10, -1, 0},
  };
  constexpr int kWidth = 32 + 48 + 32;
  for (const Case& c : kCases) {
    for (const int interlaced : {1, 2}) {  // every row, or those of one field
      SCOPED_TRACE(c.name);
      const ptrdiff_t step = interlaced * kWidth;
      auto plane = MakeBytes(random, 24 * step, Content::Random), expected = plane;
      uint8_t* first = expected.data() + step;
      for (int y = 0; y < c.rows; ++y) {
        uint8_t* row = first + y * step;
        for (int x = 0; x < kWidth; ++x) {
          const int inside = c.unit == 0 ? 0 : std::clamp(x, 32 + x % c.unit, kWidth - 32 - c.unit + x % c.unit);
          row[x] = c.unit == 0 ? first[c.source * step + x] : row[inside];
        }
      }
      (kernels.pad.*c.pad)(plane.data() + step, kWidth, step);
      ASSERT_EQ(plane, expected);
    }
  }
}

TEST_P(Planes, KeepEdgesAndSplitChroma) {
  constexpr ptrdiff_t kStep = 40;
  const auto luma = MakeBytes(random, 16 * kStep, Content::Random),
             chroma = MakeBytes(random, 8 * kStep, Content::Random);
  std::vector<uint8_t> luma_row(16), chroma_row(16), left(32), expected_left;
  kernels.dsp.AvcSaveIntraEdges(luma.data(), chroma.data(), kStep, luma_row.data(), chroma_row.data(), left.data());
  EXPECT_EQ(luma_row, std::vector(luma.begin() + 15 * kStep, luma.begin() + 15 * kStep + 16));
  EXPECT_EQ(chroma_row, std::vector(chroma.begin() + 7 * kStep, chroma.begin() + 7 * kStep + 16));
  for (int y = 0; y < 16; ++y) expected_left.push_back(luma[y * kStep + 15]);
  for (int i = 0; i < 16; ++i) expected_left.push_back(chroma[i / 2 * kStep + 14 + i % 2]);
  EXPECT_EQ(left, expected_left);

  for (const int pairs : {0, 1, 16, 19}) {
    std::vector<uint8_t> cb(3 * pairs), cr(3 * pairs), expected_cb, expected_cr;
    kernels.dsp.AvcSplitChromaPlanes(chroma.data(), kStep, cb.data(), cr.data(), pairs, 3);
    for (int i = 0; i < 3 * pairs; ++i) {
      expected_cb.push_back(chroma[i / pairs * kStep + 2 * (i % pairs)]);
      expected_cr.push_back(chroma[i / pairs * kStep + 2 * (i % pairs) + 1]);
    }
    EXPECT_EQ(cb, expected_cb);
    EXPECT_EQ(cr, expected_cr);
  }
}

INSTANTIATE_FOR_KERNEL_SETS(Planes);

// Neighbours A, B, C, D of a partition two blocks wide, whose own reference index is 1.
TEST(PredictMv, ChoosesOneNeighbourOrTheMedian) {
  struct Case {
    const char* name;
    uint32_t avail;
    int8_t ref_a, ref_b, ref_c, ref_d;
    AvcMv expected;
  };
  constexpr AvcMv a{10, -32768}, b{-20, 5}, c{30, 32767}, d{7, 8};
  constexpr Case kCases[] = {
      {"no neighbour", 0, -1, -1, -1, -1, {0, 0}},
      {"only A, other picture", 1, 0, -1, -1, -1, a},
      {"A and B, other pictures", 3, 0, 0, -1, -1, {0, 0}},
      {"only B", 2, -1, 0, -1, -1, {0, 0}},
      {"A and D, no match", 9, 0, -1, -1, 2, {7, 0}},
      {"one match: B", 15, 0, 1, 0, 0, b},
      {"one match: C", 15, 0, 0, 1, 0, c},
      {"D stands in for C", 11, 0, 0, -1, 1, d},
      {"two match", 15, 1, 1, 0, 0, {10, 5}},
  };
  for (const Case& test : kCases) {
    int8_t ref[24];
    AvcMv mv[24] = {};
    std::fill(std::begin(ref), std::end(ref), int8_t{-1});
    const auto set = [&](int at, int8_t index, AvcMv vector) {
      ref[at] = index;
      if (index >= 0) mv[at] = vector;
    };
    constexpr int kAt = 12;
    set(kAt, 1, {99, 99});
    set(kAt - 1, test.ref_a, a);
    set(kAt - 8, test.ref_b, b);
    set(kAt - 6, test.ref_c, c);
    set(kAt - 9, test.ref_d, d);
    EXPECT_EQ(AvcPredictMv(ref + kAt, mv + kAt, test.avail, 2), test.expected) << test.name;
  }
}

}  // namespace
}  // namespace tessel
