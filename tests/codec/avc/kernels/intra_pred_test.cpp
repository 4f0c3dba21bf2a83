#include <functional>

#include "codec/avc/kernels/kernel_test.h"

namespace tessel {
namespace {

// p(x, y) as in the clauses: x or y is -1.
using Neighbours = std::function<int(int, int)>;

// The directional modes of 8.3.1.2 and 8.3.2.2, which are one set of formulas for N = 4 and 8.
int Directional(int n, int mode, int x, int y, const Neighbours& p) {
  const auto two = [](int a, int b) { return (a + b + 1) >> 1; };
  const auto three = [](int a, int b, int c) { return (a + 2 * b + c + 2) >> 2; };
  const auto top = [&](int i) { return p(std::min(i, 2 * n - 1), -1); };
  const auto left = [&](int i) { return p(-1, std::min(i, n - 1)); };
  switch (mode) {
    case 0:
      return top(x);
    case 1:
      return left(y);
    case 3:
      return three(top(x + y), top(x + y + 1), top(x + y + 2));
    case 4:
      return x > y   ? three(top(x - y - 2), top(x - y - 1), top(x - y))
             : x < y ? three(left(y - x - 2), left(y - x - 1), left(y - x))
                     : three(top(0), p(-1, -1), left(0));
    case 5: {
      const int z = 2 * x - y, i = x - (y >> 1);
      if (z == -1) return three(left(0), p(-1, -1), top(0));
      if (z < -1) return three(left(y - 2 * x - 1), left(y - 2 * x - 2), left(y - 2 * x - 3));
      return z % 2 == 0 ? two(top(i - 1), top(i)) : three(top(i - 2), top(i - 1), top(i));
    }
    case 6: {
      const int z = 2 * y - x, i = y - (x >> 1);
      if (z == -1) return three(left(0), p(-1, -1), top(0));
      if (z < -1) return three(top(x - 2 * y - 1), top(x - 2 * y - 2), top(x - 2 * y - 3));
      return z % 2 == 0 ? two(left(i - 1), left(i)) : three(left(i - 2), left(i - 1), left(i));
    }
    case 7: {
      const int i = x + (y >> 1);
      return y % 2 == 0 ? two(top(i), top(i + 1)) : three(top(i), top(i + 1), top(i + 2));
    }
    default: {
      const int i = y + (x >> 1);
      return x % 2 == 0 ? two(left(i), left(i + 1)) : three(left(i), left(i + 1), left(i + 2));
    }
  }
}

int Dc(int n, int shift, const Neighbours& p, uint32_t avail) {
  int sum = 0, sides = 0;
  for (int i = 0; i < n; ++i) sum += (avail & AVC_TOP ? p(i, -1) : 0) + (avail & AVC_LEFT ? p(-1, i) : 0);
  sides = !!(avail & AVC_TOP) + !!(avail & AVC_LEFT);
  return sides == 0 ? 128 : (sum + (1 << (shift + sides - 2))) >> (shift + sides - 1);
}

// 8.3.2.2.1
Neighbours Filtered8x8(const Neighbours& p, uint32_t avail) {
  return [=](int x, int y) {
    const auto at = [&](int i) {
      return x < 0 && y < 0 ? i < 0   ? p(-1, 0)
                              : i > 0 ? p(0, -1)
                                      : p(-1, -1)
             : y < 0 ? p(std::min(i, 15), -1)
                            : p(-1, std::min(i, 7));
    };
    const int i = x < 0 && y < 0 ? 0 : std::max(x, y);
    const bool no_corner = i == 0 && (x >= 0 || y >= 0) && !(avail & AVC_TOP_LEFT);
    return (at(no_corner ? 0 : i - 1) + 2 * at(i) + at(i + 1) + 2) >> 2;
  };
}

TEST(IntraPred, PredictsBlocksInEveryMode) {
  std::mt19937 random{1};
  constexpr ptrdiff_t kStep = 13, kLeftStep = 3;
  // What each mode needs; DC takes what there is.
  constexpr uint32_t kNeeds[9] = {AVC_TOP, AVC_LEFT, 0, AVC_TOP, 15, 15, 15, AVC_TOP, AVC_LEFT};
  for (int i = 0; i < 2 * 9 * 16 * 12; ++i) {
    const int n = i % 2 == 0 ? 4 : 8, mode = i / 2 % 9;
    uint32_t avail = i / 18 % 16;
    if (kNeeds[mode] == 15) avail |= AVC_TOP | AVC_LEFT | AVC_TOP_LEFT;
    avail |= kNeeds[mode] & 3;
    const auto top = MakeBytes(random, avail & AVC_TOP_RIGHT ? 2 * n : n, kContents[i % 3]);
    const auto left = MakeBytes(random, kLeftStep * (n - 1) + 1, kContents[i % 3]);
    const auto corner = static_cast<uint8_t>(random());
    auto dst = MakeBytes(random, kStep * n, Content::Random), expected = dst;
    Neighbours p = [&](int x, int y) -> int {
      return x < 0 && y < 0 ? corner : y >= 0 ? left[y * kLeftStep] : top[std::min<size_t>(x, top.size() - 1)];
    };
    if (n == 8) p = Filtered8x8(Neighbours(p), avail);
    for (int y = 0; y < n; ++y) {
      for (int x = 0; x < n; ++x) {
        const int sample = mode == 2 ? Dc(n, n == 4 ? 2 : 3, p, avail) : Directional(n, mode, x, y, p);
        expected[y * kStep + x] = static_cast<uint8_t>(sample);
      }
    }
    const auto predict = n == 4 ? kAvcIntraPred.intra4x4[mode] : kAvcIntraPred.intra8x8[mode];
    predict(dst.data(), kStep, top.data(), left.data(), kLeftStep, corner, avail);
    ASSERT_EQ(dst, expected) << n << "x" << n << " mode " << mode << " available " << avail;
  }
}

// One component's sample of a macroblock: N = 16 (8.3.3) or 8 (8.3.4), modes in the order of the tables.
int WholeMb(int n, int mode, int x, int y, const Neighbours& p, uint32_t avail) {
  if (mode == 1) return p(-1, y);
  if (mode == 2) return p(x, -1);
  if (mode == 3) {
    int h = 0, v = 0;
    for (int i = 0; i < n / 2; ++i) {
      h += (i + 1) * (p(n / 2 + i, -1) - p(n / 2 - 2 - i, -1));
      v += (i + 1) * (p(-1, n / 2 + i) - p(-1, n / 2 - 2 - i));
    }
    const int factor = n == 16 ? 5 : 34, b = (factor * h + 32) >> 6, c = (factor * v + 32) >> 6;
    const int a = 16 * (p(-1, n - 1) + p(n - 1, -1));
    return Clip1((a + b * (x - n / 2 + 1) + c * (y - n / 2 + 1) + 16) >> 5);
  }
  if (n == 16) return Dc(16, 4, p, avail);
  const int xo = x & 4, yo = y & 4;
  uint32_t sides = avail & (AVC_TOP | AVC_LEFT);
  if (sides == (AVC_TOP | AVC_LEFT) && xo != yo) sides = xo > yo ? AVC_TOP : AVC_LEFT;
  return Dc(
      4, 2, [&](int i, int j) { return j < 0 ? p(xo + i, -1) : p(-1, yo + j); }, sides);
}

TEST(IntraPred, PredictsWholeMacroblocksInEveryMode) {
  std::mt19937 random{1};
  constexpr ptrdiff_t kStep = 19;
  for (int i = 0; i < 2 * 4 * 4 * 30; ++i) {
    const bool luma = i % 2 == 0;
    const int mode = i / 2 % 4, pitch = luma ? 1 : 2, n = luma ? 16 : 8;
    const uint32_t avail = mode == 0 ? i / 8 % 4 : 15;
    const auto top = MakeBytes(random, 18, kContents[i % 3]), left = MakeBytes(random, 16, kContents[i % 3]);
    auto dst = MakeBytes(random, kStep * n, Content::Random), expected = dst;
    for (int y = 0; y < n; ++y) {
      for (int x = 0; x < 16; ++x) {
        const Neighbours p = [&](int px, int py) -> int {
          return py < 0 ? top[2 + px * pitch + x % pitch] : left[py * pitch + x % pitch];
        };
        expected[y * kStep + x] = static_cast<uint8_t>(WholeMb(n, mode, x / pitch, y, p, avail));
      }
    }
    const auto predict = luma ? kAvcIntraPred.intra16x16[mode] : kAvcIntraPred.chroma[mode];
    predict(dst.data(), kStep, top.data() + 2, left.data(), avail);
    ASSERT_EQ(dst, expected) << (luma ? "luma" : "chroma") << " mode " << mode << " available " << avail;
  }
}

}  // namespace
}  // namespace tessel
