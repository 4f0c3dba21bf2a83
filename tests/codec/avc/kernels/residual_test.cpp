#include "codec/avc/kernels/kernel_test.h"

namespace tessel {
namespace {

// One-dimensional transforms of clauses 8.5.12.2 and 8.5.13.2.
void Transform4(int* x, int s) {
  const int e = x[0] + x[2 * s], f = x[0] - x[2 * s], g = (x[s] >> 1) - x[3 * s], h = x[s] + (x[3 * s] >> 1);
  x[0] = e + h, x[s] = f + g, x[2 * s] = f - g, x[3 * s] = e - h;
}

void Transform8(int* x, int s) {
  const auto in = [&](int i) { return x[i * s]; };
  const int e[8] = {in(0) + in(4),        -in(3) + in(5) - in(7) - (in(7) >> 1),
                    in(0) - in(4),        in(1) + in(7) - in(3) - (in(3) >> 1),
                    (in(2) >> 1) - in(6), -in(1) + in(7) + in(5) + (in(5) >> 1),
                    in(2) + (in(6) >> 1), in(3) + in(5) + in(1) + (in(1) >> 1)};
  const int f[8] = {e[0] + e[6], e[1] + (e[7] >> 2), e[2] + e[4], e[3] + (e[5] >> 2),
                    e[2] - e[4], (e[3] >> 2) - e[5], e[0] - e[6], e[7] - (e[1] >> 2)};
  for (int i = 0; i < 4; ++i) {
    x[i * s] = f[2 * i] + f[7 - 2 * i];
    x[(7 - i) * s] = f[2 * i] - f[7 - 2 * i];
  }
}

// Adds the residual of scaled coefficients, d[size * column + row], to samples `pitch` bytes apart.
void AddBlock(int size, std::vector<int> d, uint8_t* dst, ptrdiff_t step, int pitch = 1) {
  const auto transform = size == 4 ? Transform4 : Transform8;
  for (int i = 0; i < size; ++i) transform(&d[i], size);      // each row
  for (int i = 0; i < size; ++i) transform(&d[size * i], 1);  // each column
  for (int x = 0; x < size; ++x) {
    for (int y = 0; y < size; ++y) {
      uint8_t& sample = dst[y * step + x * pitch];
      sample = static_cast<uint8_t>(Clip1(sample + ((d[size * x + y] + 32) >> 6)));
    }
  }
}

// (c * scale << QP / 6) >> bits with rounding: 4 bits for 4x4 blocks, 6 for 8x8 and for luma DC.
int Scale(int c, int scale, int qp, int bits) {
  return static_cast<int>((static_cast<int64_t>(c) * scale * (1 << qp / 6) + (1 << (bits - 1))) >> bits);
}

class Residual : public KernelTest {
 protected:
  // LevelScale for a QP: 16 * normAdjust without scaling matrices, else times a weight.
  std::vector<int32_t> MakeScale(int count, int qp, bool flat) {
    std::vector<int32_t> scale(count);
    for (int k = 0; k < count; ++k) {
      const int norm = count == 16 ? AvcFlatDequant4x4[qp % 6][k & 7] : AvcFlatDequant8x8[qp % 6][k & 31];
      scale[k] = norm * (flat ? 16 : Random(4, 64));
    }
    return scale;
  }
  // Few or many levels that together stay below what conforming streams may reach, which is 16 bits between the steps.
  void FillLevels(int16_t* coef, int count, int qp, int stride = 1) {
    const int largest_scale = 58 * 4 * (1 << qp / 6) / (count == 64 ? 4 : 1);
    int budget = 14000 / largest_scale;
    for (int i = Random(1, count); i > 0 && budget > 0; --i) {
      const int level = Random(-budget, budget) / Random(1, i);
      coef[Random(0, count - 1) * stride] = static_cast<int16_t>(level);
      budget -= std::abs(level);
    }
  }
  static std::vector<int> Scaled(const int16_t* coef, const std::vector<int32_t>& scale, int qp) {
    std::vector<int> d(scale.size());
    for (size_t k = 0; k < d.size(); ++k) d[k] = Scale(coef[k], scale[k], qp, d.size() == 16 ? 4 : 6);
    return d;
  }
  static std::vector<int16_t> Zeros(size_t count) { return std::vector<int16_t>(count); }

  static constexpr ptrdiff_t kStep = 21;
  std::vector<uint8_t> MakePicture() { return MakeBytes(random, 17 * kStep, kContents[random() % 3]); }
};

TEST_P(Residual, TransformsLumaBlocks) {
  for (const ResidualSlot& slot : kResidualSlots) {
    SCOPED_TRACE(slot.name);
    const int count = slot.size * slot.size;
    for (int i = 0; i < 52 * 40; ++i) {
      const int qp = i % 52;
      const bool flat = i / 52 % 2 == 0;
      const auto scale = MakeScale(count, qp, flat);
      auto coef = Zeros(256);
      auto dst = MakePicture(), expected = dst;
      for (int block = 0; block < slot.blocks; ++block) {
        int16_t* levels = coef.data() + block / 2 * 64 + block % 2 * 16;
        FillLevels(levels, count, qp);
        AddBlock(slot.size, Scaled(levels, scale, qp), expected.data() + block / 2 * 4 * kStep + block % 2 * 4, kStep);
      }
      const int16_t* row = slot.size == 4 ? AvcFlatDequant4x4[qp] : AvcFlatDequant8x8[qp];
      if (flat) {
        (kernels.dsp.*slot.flat)(dst.data(), kStep, coef.data(), row);
      } else {
        (kernels.dsp.*slot.scaled)(dst.data(), kStep, coef.data(), scale.data(), qp);
      }
      ASSERT_EQ(dst, expected) << "QP " << qp << (flat ? " flat" : " scaled");
      ASSERT_EQ(coef, Zeros(256));
    }
  }
}

TEST_P(Residual, TransformsIntra16x16WithItsDcLevels) {
  constexpr int kHadamard[4][4] = {{1, 1, 1, 1}, {1, 1, -1, -1}, {1, -1, -1, 1}, {1, -1, 1, -1}};
  for (int i = 0; i < 52 * 20; ++i) {
    const int qp = i % 52;
    const bool flat = i / 52 % 2 == 0;
    const auto scale = MakeScale(16, qp, flat);
    const uint32_t cbp = random() % 16;
    auto coef = Zeros(256), dc = Zeros(16);
    FillLevels(dc.data(), 16, qp);
    auto dst = MakePicture(), expected = dst;
    for (int block = 0; block < 16; ++block) {
      const int row = block / 4, column = block % 4;
      if (cbp >> (row / 2 * 2 + column / 2) & 1) FillLevels(&coef[16 * block], 16, qp);
      coef[16 * block] = 0;
      auto d = Scaled(&coef[16 * block], scale, qp);
      int f = 0;
      for (int y = 0; y < 4; ++y) {
        for (int x = 0; x < 4; ++x) f += kHadamard[row][y] * dc[4 * x + y] * kHadamard[x][column];
      }
      d[0] = Scale(f, scale[0], qp, 6);
      AddBlock(4, d, expected.data() + 4 * row * kStep + 4 * column, kStep);
    }
    const auto dc_before = dc;
    if (flat) {
      kernels.dsp.AvcIntra16x16ResidualAdd(dst.data(), kStep, coef.data(), dc.data(), cbp, AvcFlatDequant4x4[qp]);
    } else {
      kernels.dsp.AvcIntra16x16ResidualAddScaled(dst.data(), kStep, coef.data(), dc.data(), cbp, scale.data(), qp);
    }
    ASSERT_EQ(dst, expected) << "QP " << qp << (flat ? " flat" : " scaled");
    ASSERT_EQ(coef, Zeros(256));
    ASSERT_EQ(dc, dc_before);
  }
}

TEST_P(Residual, TransformsBothChromaComponents) {
  constexpr int kSigns[4][4] = {{1, 1, 1, 1}, {1, -1, 1, -1}, {1, 1, -1, -1}, {1, -1, -1, 1}};
  for (int i = 0; i < 40 * 20; ++i) {
    const int qp[2] = {i % 40, Random(0, 39)};
    const bool flat = i / 40 % 2 == 0;
    const std::vector<int32_t> scale[2] = {MakeScale(16, qp[0], flat), MakeScale(16, qp[1], flat)};
    auto coef = Zeros(128);
    auto dst = MakePicture(), expected = dst;
    for (int plane = 0; plane < 2; ++plane) {
      int16_t* levels = coef.data() + 64 * plane;
      for (int block = 0; block < 4 && i % 3 != 0; ++block) FillLevels(levels + 16 * block, 16, qp[plane]);
      for (int block = 0; block < 4; ++block) levels[16 * block] = static_cast<int16_t>(levels[16 * block] / 4);
      FillLevels(levels, 4, qp[plane] + 6, 16);
      for (int block = 0; block < 4; ++block) {
        auto d = Scaled(levels + 16 * block, scale[plane], qp[plane]);
        int f = 0;
        for (int k = 0; k < 4; ++k) f += kSigns[block][k] * levels[16 * k];
        d[0] = (f * scale[plane][0] * (1 << qp[plane] / 6)) >> 5;
        AddBlock(4, d, expected.data() + block / 2 * 4 * kStep + block % 2 * 8 + plane, kStep, 2);
      }
    }
    if (flat) {
      const int16_t* const rows[2] = {AvcFlatDequant4x4[qp[0]], AvcFlatDequant4x4[qp[1]]};
      kernels.dsp.AvcChromaResidualAdd(dst.data(), kStep, coef.data(), rows);
    } else {
      const int32_t* const scales[2] = {scale[0].data(), scale[1].data()};
      kernels.dsp.AvcChromaResidualAddScaled(dst.data(), kStep, coef.data(), scales, qp);
    }
    ASSERT_EQ(dst, expected) << "QPs " << qp[0] << ", " << qp[1] << (flat ? " flat" : " scaled");
    ASSERT_EQ(coef, Zeros(128));
  }
}

// normAdjust4x4 and normAdjust8x8 of clause 8.5.9 at the corners of their patterns.
TEST(FlatDequant, HoldsNormAdjustByColumn) {
  EXPECT_THAT(AvcFlatDequant4x4[0], testing::ElementsAre(10, 13, 10, 13, 13, 16, 13, 16));
  EXPECT_THAT(AvcFlatDequant4x4[51], testing::ElementsAre(3584, 4608, 3584, 4608, 4608, 5888, 4608, 5888));
  EXPECT_THAT(std::vector(AvcFlatDequant8x8[0], AvcFlatDequant8x8[0] + 24),
              testing::ElementsAre(20, 19, 25, 19, 20, 19, 25, 19, 19, 18, 24, 18, 19, 18, 24, 18, 25, 24, 32, 24, 25,
                                   24, 32, 24));
  EXPECT_EQ(AvcFlatDequant8x8[51][18], 11520);
}

INSTANTIATE_FOR_KERNEL_SETS(Residual);

}  // namespace
}  // namespace tessel
