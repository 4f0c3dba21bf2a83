// Intra sample prediction (H.264 8.3.1.2, 8.3.2.2, 8.3.3.x, 8.3.4).
#include <algorithm>
#include <type_traits>

#include "codec/avc/kernels/avc_dsp.h"
#include "codec/avc/kernels/lanes.h"

namespace tessel {
namespace {

using lanes::LoadAs;

uint8_t Clip(int v) { return static_cast<uint8_t>(std::clamp(v, 0, 255)); }

// --- 4x4 and 8x8 blocks ---

// A row of the block in a register, its left sample in the low byte.
template <int N>
using Row = std::conditional_t<N == 4, uint32_t, uint64_t>;

template <int N>
constexpr Row<N> kOnes = static_cast<Row<N>>(0x0101010101010101u);

template <int N>
void Store(uint8_t* dst, Row<N> row) {
  std::memcpy(dst, &row, N);
}

// The neighbours in one line: from the lowest left sample up to the corner, then along the top to the last top-right
// one. Both ends are repeated as the clauses do where a filter reaches over them.
template <int N>
struct Line {
  static constexpr int kCorner = N + 2;  // left sample y is kCorner - 1 - y, top sample x is kCorner + 1 + x
  static constexpr int kSize = N == 4 ? 16 : 32;
  alignas(16) uint8_t at[kSize + 2] = {};

  Line() = default;
  Line(const uint8_t* top, const uint8_t* left, ptrdiff_t left_step, uint8_t corner, uint32_t avail) {
    Row<N> up = 0;
    for (int y = 0; y < N; ++y) up = up << 8 | left[y * left_step];
    const Row<N> top_right = avail & AVC_TOP_RIGHT ? LoadAs<Row<N>>(top + N) : top[N - 1] * kOnes<N>;
    std::memcpy(at + kCorner - N, &up, N);
    at[kCorner] = corner;
    std::memcpy(at + kCorner + 1, top, N);
    std::memcpy(at + kCorner + 1 + N, &top_right, N);
    RepeatEnds();
  }
  void RepeatEnds() {
    at[0] = at[1] = at[2];
    at[kCorner + 2 * N + 1] = at[kCorner + 2 * N];
  }
};

// Both filters of the directional modes along the line: between i and i + 1, and around i.
template <int N>
struct Filtered {
  alignas(16) uint8_t two[Line<N>::kSize];
  alignas(16) uint8_t three[Line<N>::kSize];

  explicit Filtered(const Line<N>& line) {
    const uint8_t* p = line.at;
    for (int i = 0; i < Line<N>::kSize; ++i) two[i] = static_cast<uint8_t>((p[i] + p[i + 1] + 1) >> 1);
    three[0] = p[0];
    for (int i = 1; i < Line<N>::kSize; ++i) {
      three[i] = static_cast<uint8_t>((p[i - 1] + 2 * p[i] + p[i + 1] + 2) >> 2);
    }
  }
};

// The samples that 8x8 prediction works with (8.3.2.2.1).
Line<8> FilterLine(const Line<8>& raw, uint32_t avail) {
  const Filtered<8> filtered(raw);
  Line<8> line;
  std::memcpy(line.at, filtered.three, sizeof filtered.three);
  const uint8_t* p = raw.at + Line<8>::kCorner;
  if (!(avail & AVC_TOP_LEFT)) {
    line.at[Line<8>::kCorner - 1] = static_cast<uint8_t>((3 * p[-1] + p[-2] + 2) >> 2);
    line.at[Line<8>::kCorner + 1] = static_cast<uint8_t>((3 * p[1] + p[2] + 2) >> 2);
  }
  line.RepeatEnds();
  return line;
}

template <int N>
Line<N> Neighbours(const uint8_t* top, const uint8_t* left, ptrdiff_t left_step, uint8_t corner, uint32_t avail) {
  const Line<N> line(top, left, left_step, corner, avail);
  if constexpr (N == 8) return FilterLine(line, avail);
  return line;
}

// The value of a block without neighbours.
constexpr int kNoSample = 128;

struct Vertical {
  template <int N>
  static void Predict(uint8_t* dst, ptrdiff_t step, const Line<N>& line, uint32_t) {
    const auto row = LoadAs<Row<N>>(line.at + Line<N>::kCorner + 1);
    for (int y = 0; y < N; ++y) Store<N>(dst + y * step, row);
  }
};

struct Horizontal {
  template <int N>
  static void Predict(uint8_t* dst, ptrdiff_t step, const Line<N>& line, uint32_t) {
    for (int y = 0; y < N; ++y) Store<N>(dst + y * step, line.at[Line<N>::kCorner - 1 - y] * kOnes<N>);
  }
};

struct Dc {
  template <int N>
  static void Predict(uint8_t* dst, ptrdiff_t step, const Line<N>& line, uint32_t avail) {
    int sum = 0, count = 0;
    const auto add = [&](const uint8_t* p) {
      for (int i = 0; i < N; ++i) sum += p[i];
      count += N;
    };
    if (avail & AVC_TOP) add(line.at + Line<N>::kCorner + 1);
    if (avail & AVC_LEFT) add(line.at + Line<N>::kCorner - N);
    const int shift = count == N ? N / 4 + 1 : N / 4 + 2;
    const int dc = count == 0 ? kNoSample : (sum + count / 2) >> shift;
    for (int y = 0; y < N; ++y) Store<N>(dst + y * step, static_cast<Row<N>>(dc) * kOnes<N>);
  }
};

struct DiagonalDownLeft {
  template <int N>
  static void Predict(uint8_t* dst, ptrdiff_t step, const Line<N>& line, uint32_t) {
    const Filtered<N> f(line);
    for (int y = 0; y < N; ++y) std::memcpy(dst + y * step, f.three + Line<N>::kCorner + 2 + y, N);
  }
};

struct DiagonalDownRight {
  template <int N>
  static void Predict(uint8_t* dst, ptrdiff_t step, const Line<N>& line, uint32_t) {
    const Filtered<N> f(line);
    for (int y = 0; y < N; ++y) std::memcpy(dst + y * step, f.three + Line<N>::kCorner - y, N);
  }
};

struct VerticalLeft {
  template <int N>
  static void Predict(uint8_t* dst, ptrdiff_t step, const Line<N>& line, uint32_t) {
    const Filtered<N> f(line);
    for (int y = 0; y < N; ++y) {
      std::memcpy(dst + y * step, (y % 2 ? f.three + 1 : f.two) + Line<N>::kCorner + 1 + y / 2, N);
    }
  }
};

// The next three modes repeat a row two rows down or the row above, moved, with new samples where it leaves a gap.
struct VerticalRight {
  template <int N>
  static void Predict(uint8_t* dst, ptrdiff_t step, const Line<N>& line, uint32_t) {
    const Filtered<N> f(line);
    constexpr int C = Line<N>::kCorner;
    Row<N> even = LoadAs<Row<N>>(f.two + C), odd = LoadAs<Row<N>>(f.three + C);
    for (int y = 0; y < N; y += 2) {
      Store<N>(dst + y * step, even);
      Store<N>(dst + (y + 1) * step, odd);
      even = even << 8 | f.three[C - 1 - y];
      odd = odd << 8 | f.three[C - 2 - y];
    }
  }
};

struct HorizontalDown {
  template <int N>
  static void Predict(uint8_t* dst, ptrdiff_t step, const Line<N>& line, uint32_t) {
    const Filtered<N> f(line);
    constexpr int C = Line<N>::kCorner;
    Row<N> row = LoadAs<Row<N>>(f.three + C) << 8 | f.two[C - 1];
    for (int y = 0; y < N; ++y) {
      Store<N>(dst + y * step, row);
      row = row << 16 | f.three[C - 1 - y] << 8 | f.two[C - 2 - y];
    }
  }
};

struct HorizontalUp {
  template <int N>
  static void Predict(uint8_t* dst, ptrdiff_t step, const Line<N>& line, uint32_t) {
    const Filtered<N> f(line);
    constexpr int C = Line<N>::kCorner;
    const auto pair = [&](int y) -> Row<N> {  // between left samples y and y + 1, then around y + 1
      const int i = std::max(C - 2 - y, 1);
      return f.two[i] | f.three[i] << 8;
    };
    Row<N> row = 0;
    for (int y = 0; y < N / 2; ++y) row |= pair(y) << 16 * y;
    for (int y = 0; y < N; ++y) {
      Store<N>(dst + y * step, row);
      row = row >> 16 | pair(y + N / 2) << (8 * N - 16);
    }
  }
};

template <int N, typename Mode>
void Block(uint8_t* dst, ptrdiff_t step, const uint8_t* top, const uint8_t* left, ptrdiff_t left_step, uint8_t corner,
           uint32_t avail) {
  Mode::template Predict<N>(dst, step, Neighbours<N>(top, left, left_step, corner, avail), avail);
}

// --- Whole macroblocks: rows of 16 bytes ---

struct MbRow {
  uint64_t low, high;
};

void Fill(uint8_t* dst, ptrdiff_t step, int from, int to, MbRow row) {
  for (int y = from; y < to; ++y) std::memcpy(dst + y * step, &row, sizeof row);
}

template <int Rows>
void MbVertical(uint8_t* dst, ptrdiff_t step, const uint8_t* top, const uint8_t*, uint32_t) {
  Fill(dst, step, 0, Rows, LoadAs<MbRow>(top));
}

void LumaHorizontal(uint8_t* dst, ptrdiff_t step, const uint8_t*, const uint8_t* left, uint32_t) {
  for (int y = 0; y < 16; ++y) std::memset(dst + y * step, left[y], 16);
}

void LumaDc(uint8_t* dst, ptrdiff_t step, const uint8_t* top, const uint8_t* left, uint32_t avail) {
  int sum = 0, shift = 3;
  for (const uint8_t* p : {avail & AVC_TOP ? top : nullptr, avail & AVC_LEFT ? left : nullptr}) {
    if (p == nullptr) continue;
    for (int i = 0; i < 16; ++i) sum += p[i];
    ++shift;
  }
  const int dc = shift == 3 ? kNoSample : (sum + (1 << (shift - 1))) >> shift;
  for (int y = 0; y < 16; ++y) std::memset(dst + y * step, dc, 16);
}

// One component of N x N samples, `Pitch` bytes from one to the next.
template <int N, int Pitch, int Scale, int Shift>
void PlaneComponent(uint8_t* dst, ptrdiff_t step, const uint8_t* top, const uint8_t* left) {
  const auto gradient = [corner = top[-Pitch]](const uint8_t* p) {
    int sum = N / 2 * (p[(N - 1) * Pitch] - corner);
    for (int i = 1; i < N / 2; ++i) sum += i * (p[(N / 2 - 1 + i) * Pitch] - p[(N / 2 - 1 - i) * Pitch]);
    return (Scale * sum + (1 << Shift >> 1)) >> Shift;
  };
  const int b = gradient(top), c = gradient(left);
  const int a = 16 * (top[(N - 1) * Pitch] + left[(N - 1) * Pitch]) + 16 - (N / 2 - 1) * (b + c);
  for (int y = 0; y < N; ++y) {
    for (int x = 0; x < N; ++x) dst[y * step + x * Pitch] = Clip((a + b * x + c * y) >> 5);
  }
}

void LumaPlane(uint8_t* dst, ptrdiff_t step, const uint8_t* top, const uint8_t* left, uint32_t) {
  PlaneComponent<16, 1, 5, 6>(dst, step, top, left);
}

void ChromaPlane(uint8_t* dst, ptrdiff_t step, const uint8_t* top, const uint8_t* left, uint32_t) {
  PlaneComponent<8, 2, 17, 5>(dst, step, top, left);
  PlaneComponent<8, 2, 17, 5>(dst + 1, step, top + 1, left + 1);
}

constexpr uint64_t kPairs = 0x0001000100010001;  // repeats a Cb, Cr pair

void ChromaHorizontal(uint8_t* dst, ptrdiff_t step, const uint8_t*, const uint8_t* left, uint32_t) {
  for (int y = 0; y < 8; ++y) {
    const uint64_t pairs = LoadAs<uint16_t>(left + 2 * y) * kPairs;
    Fill(dst, step, y, y + 1, {pairs, pairs});
  }
}

// Each quadrant takes the mean of its own neighbours; the two on the other diagonal prefer one side.
void ChromaDc(uint8_t* dst, ptrdiff_t step, const uint8_t* top, const uint8_t* left, uint32_t avail) {
  struct Sums {
    int cb = 0, cr = 0;
  };
  const auto sum = [](const uint8_t* p) { return Sums{p[0] + p[2] + p[4] + p[6], p[1] + p[3] + p[5] + p[7]}; };
  const auto pairs = [](int cb, int cr) {
    return (static_cast<uint64_t>(cr) << 8 | static_cast<uint64_t>(cb)) * kPairs;
  };
  const auto mean = [&](Sums s) { return pairs((s.cb + 2) >> 2, (s.cr + 2) >> 2); };
  const auto mean_both = [&](Sums s, Sums t) { return pairs((s.cb + t.cb + 4) >> 3, (s.cr + t.cr + 4) >> 3); };

  MbRow upper{kNoSample * kOnes<8>, kNoSample * kOnes<8>}, lower = upper;
  const bool has_top = avail & AVC_TOP, has_left = avail & AVC_LEFT;
  if (has_top && has_left) {
    const Sums top0 = sum(top), top1 = sum(top + 8), left0 = sum(left), left1 = sum(left + 8);
    upper = {mean_both(top0, left0), mean(top1)};
    lower = {mean(left1), mean_both(top1, left1)};
  } else if (has_top) {
    upper = lower = {mean(sum(top)), mean(sum(top + 8))};
  } else if (has_left) {
    upper.low = upper.high = mean(sum(left));
    lower.low = lower.high = mean(sum(left + 8));
  }
  Fill(dst, step, 0, 4, upper);
  Fill(dst, step, 4, 8, lower);
}

}  // namespace

constexpr AvcIntraPredTable kAvcIntraPred = {
    {Block<4, Vertical>, Block<4, Horizontal>, Block<4, Dc>, Block<4, DiagonalDownLeft>, Block<4, DiagonalDownRight>,
     Block<4, VerticalRight>, Block<4, HorizontalDown>, Block<4, VerticalLeft>, Block<4, HorizontalUp>},
    {Block<8, Vertical>, Block<8, Horizontal>, Block<8, Dc>, Block<8, DiagonalDownLeft>, Block<8, DiagonalDownRight>,
     Block<8, VerticalRight>, Block<8, HorizontalDown>, Block<8, VerticalLeft>, Block<8, HorizontalUp>},
    {LumaDc, LumaHorizontal, MbVertical<16>, LumaPlane},
    {ChromaDc, ChromaHorizontal, MbVertical<8>, ChromaPlane},
};

}  // namespace tessel
