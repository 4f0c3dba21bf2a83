#include "codec/avc/kernels/kernel_test.h"

namespace tessel {
namespace {

using InterPred = KernelTest;

// H.264 8.4.2.2.1 for one sample: G is at p.
int LumaSample(const uint8_t* p, ptrdiff_t step, int fx, int fy) {
  const auto tap = [](auto at) { return at(-2) - 5 * at(-1) + 20 * at(0) + 20 * at(1) - 5 * at(2) + at(3); };
  const auto row = [&](int y) { return tap([&](int x) { return p[y * step + x]; }); };
  const auto b = [&](int y) { return Clip1((row(y) + 16) >> 5); };
  const auto h = [&](int x) { return Clip1((tap([&](int y) { return p[y * step + x]; }) + 16) >> 5); };
  const auto j = [&] { return Clip1((tap(row) + 512) >> 10); };
  const auto average = [](int u, int v) { return (u + v + 1) >> 1; };
  if (fx == 0 && fy == 0) return p[0];
  if (fy == 0) return fx == 2 ? b(0) : average(b(0), p[fx / 2]);
  if (fx == 0) return fy == 2 ? h(0) : average(h(0), p[fy / 2 * step]);
  if (fx == 2 && fy == 2) return j();
  if (fx == 2) return average(j(), b(fy / 2));
  if (fy == 2) return average(j(), h(fx / 2));
  return average(b(fy / 2), h(fx / 2));
}

// H.264 8.4.2.2.2
int ChromaSample(const uint8_t* p, ptrdiff_t step, int dx, int dy) {
  return ((8 - dx) * (8 - dy) * p[0] + dx * (8 - dy) * p[2] + (8 - dx) * dy * p[step] + dx * dy * p[step + 2] + 32) >>
         6;
}

TEST_P(InterPred, InterpolatesAtEveryFraction) {
  for (const McSlot& slot : kMcSlots) {
    SCOPED_TRACE(slot.name);
    const bool luma = slot.plane == Plane::Luma;
    const int fractions = luma ? 4 : 8;
    // The reference holds exactly what a kernel may read, so that a sanitizer sees every byte more.
    const int before = luma ? 2 : 0, after = luma ? 3 : 2, below = luma ? 3 : 1;
    const ptrdiff_t src_step = before + slot.width + after, dst_step = slot.width + 5;
    for (int i = 0; i < fractions * fractions * 6; ++i) {
      const int fx = i % fractions, fy = i / fractions % fractions;
      const Content content = kContents[i % 3];
      const auto src = MakeBytes(random, src_step * (before + slot.height + below), content);
      auto dst = MakeBytes(random, dst_step * slot.height + 3, Content::Random);
      const uint8_t* block = src.data() + before * src_step + before;
      auto expected = dst;
      for (int y = 0; y < slot.height; ++y) {
        for (int x = 0; x < slot.width; ++x) {
          const uint8_t* p = block + y * src_step + x;
          const int sample = luma ? LumaSample(p, src_step, fx, fy) : ChromaSample(p, src_step, fx, fy);
          uint8_t& out = expected[3 + y * dst_step + x];
          out = static_cast<uint8_t>(slot.average ? (out + sample + 1) >> 1 : sample);
        }
      }
      // The kernel adds the whole part of the vector to a pointer that may lie elsewhere in the plane.
      const int mx = Random(-3, 3), my = Random(-3, 3);
      const AvcMv mv{static_cast<int16_t>(fractions * mx + fx), static_cast<int16_t>(fractions * my + fy)};
      const ptrdiff_t moved = my * src_step + mx * (luma ? 1 : 2);
      (kernels.dsp.*slot.kernel)(block - moved, dst.data() + 3, src_step, dst_step, mv);
      ASSERT_EQ(dst, expected) << "fraction " << fx << ", " << fy;
    }
  }
}

TEST_P(InterPred, WeighsOneListAndTwo) {
  for (const WeightSlot& slot : kWeightSlots) {
    SCOPED_TRACE(slot.name);
    const ptrdiff_t step = slot.width + 3;
    for (int i = 0; i < 200; ++i) {
      const auto src0 = MakeBytes(random, kAvcPredictionStep * (slot.height - 1) + slot.width, kContents[i % 3]);
      const auto src1 = MakeBytes(random, src0.size(), kContents[i % 2]);
      const auto before = MakeBytes(random, step * slot.height, Content::Random);
      AvcWeight one{};
      AvcBiWeight two{};
      one.log2_denom = two.log2_denom = Random(0, 7);
      for (int plane = 0; plane < 2; ++plane) {
        one.weight[plane] = Random(-128, 127), one.offset[plane] = Random(-128, 127);
        // Explicit weights of conforming streams add up to -128..128, or 127 with a denominator of 7.
        two.weight[0][plane] = Random(-128, 127);
        two.weight[1][plane] = std::clamp(Random(-128, 127 - (one.log2_denom == 7)) - two.weight[0][plane], -128, 127);
        two.offset[plane] = Random(-128, 127);
      }
      auto expected_one = before, expected_two = before;
      for (int y = 0; y < slot.height; ++y) {
        for (int x = 0; x < slot.width; ++x) {
          const int plane = slot.plane == Plane::Chroma ? x % 2 : 0, log = one.log2_denom;
          const int p0 = src0[y * kAvcPredictionStep + x], p1 = src1[y * kAvcPredictionStep + x];
          const int product = p0 * one.weight[plane];
          expected_one[y * step + x] = static_cast<uint8_t>(
              Clip1((log >= 1 ? (product + (1 << (log - 1))) >> log : product) + one.offset[plane]));
          expected_two[y * step + x] = static_cast<uint8_t>(Clip1(
              ((p0 * two.weight[0][plane] + p1 * two.weight[1][plane] + (1 << log)) >> (log + 1)) + two.offset[plane]));
        }
      }
      auto dst = before;
      (kernels.dsp.*slot.one_list)(dst.data(), step, src0.data(), one);
      ASSERT_EQ(dst, expected_one) << "denominator " << one.log2_denom;
      dst = before;
      (kernels.dsp.*slot.two_lists)(dst.data(), step, src0.data(), src1.data(), two);
      ASSERT_EQ(dst, expected_two) << "denominator " << two.log2_denom;
    }
  }
}

INSTANTIATE_FOR_KERNEL_SETS(InterPred);

}  // namespace
}  // namespace tessel
