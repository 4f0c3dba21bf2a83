// Intra sample prediction (H.264 8.3.1.2, 8.3.2.2, 8.3.3, 8.3.4). Each block depends on the previous one, so latency
// matters. Once loaded, the neighbouring samples therefore stay in registers.
#pragma once

#include <type_traits>

#include "codec/common/avc_tables.h"
#include "codec/common/lanes.h"

namespace tessel::lanes {
namespace {

namespace intra_predictors {

inline constexpr uint64_t kEachByte = 0x0101010101010101, kEachPair = 0x0001000100010001;

// Returns the DC prediction. `top` and `left` are the sums of the 2^Log2 samples on each side.
template <int Log2>
LANES_INLINE uint64_t Mean(uint32_t top, uint32_t left, uint32_t avail) {
  constexpr int kWithoutNeighbours = 128;
  if (!(avail & (AVC_TOP | AVC_LEFT))) return kWithoutNeighbours;
  // If one side is not available, the other is added twice.
  const uint32_t both = (avail & AVC_TOP ? top : left) + (avail & AVC_LEFT ? left : top);
  return (both + (1 << Log2)) >> (Log2 + 1);
}

// Loads the samples or pairs of one column into a word, with the first one in the lowest bits.
template <typename Unit, int Rows>
LANES_INLINE uint64_t Column(const uint8_t* p, ptrdiff_t step) {
  uint64_t word = 0;
  for (int y = 0; y < Rows; ++y) word |= uint64_t{LoadAs<Unit>(p + y * step)} << 8 * sizeof(Unit) * y;
  return word;
}

// Returns the sum of the even bytes of a word.
inline uint32_t EvenSum(uint64_t word) { return static_cast<uint32_t>((word & 0xFF * kEachPair) * kEachPair >> 48); }
// Returns the sum of all bytes of a word.
inline uint32_t Sum(uint64_t word) { return EvenSum(word) + EvenSum(word >> 8); }

// --- Blocks of N x N samples, 4x4 or 8x8 ---

// A word of N samples, with the first one in the lowest byte.
template <int N>
using Row = std::conditional_t<N == 4, uint32_t, uint64_t>;

template <int N>
Row<N> FirstSamples(U8x16 v) {
  return static_cast<Row<N>>(((U64x2)v)[0]);
}
inline uint64_t Byte(uint64_t word, int index) { return word >> 8 * index & 0xFF; }

// Returns the successor of each sample along a line. The last sample is its own successor.
inline U8x16 Next(U8x16 line) { return ShiftDown<1>(line) | (line & ShiftUp<15>(SplatBytes(0xFF))); }

// The samples around a block. The compiler drops the loads of those that a mode doesn't use.
template <int N>
struct Neighbours {
  U8x16 top;  // 2N samples, then copies of the last one
  Row<N> left;
  uint32_t corner;

  // Returns the N left samples, followed by copies of the last one.
  U8x16 LeftLine() const { return Extended<N>(left); }

  template <int Count>
  static U8x16 Extended(uint64_t samples) {
    const uint64_t last = Byte(samples, Count - 1) * kEachByte;
    return (U8x16)U64x2{Count == 4 ? samples | last << 32 : samples, last};
  }
};

// Returns the filtered samples from which 8x8 blocks are predicted (8.3.2.2.1).
LANES_INLINE Neighbours<8> Filtered(const Neighbours<8>& raw, uint32_t avail) {
  const auto filter = [&](U8x16 line) {
    const uint32_t before = avail & AVC_TOP_LEFT ? raw.corner : FirstSamples<4>(line) & 0xFF;
    return Smooth(ShiftUp<1>(line) | FromWord(before), line, Next(line));
  };
  const auto corner =
      static_cast<uint32_t>(Byte(FirstSamples<4>(raw.top), 0) + 2 * raw.corner + Byte(raw.left, 0) + 2) >> 2;
  return {filter(raw.top), FirstSamples<8>(filter(raw.LeftLine())), corner};
}

// The results of the two filters that directional modes apply to a line of samples. two[i] is the average of samples i
// and i + 1, and three[i] is sample i + 1 smoothed with its two neighbours.
struct Slopes {
  U8x16 two, three;

  Slopes(U8x16 line, U8x16 next) : two(Average(line, next)), three(Smooth(line, next, Next(next))) {}
  explicit Slopes(U8x16 line) : Slopes(line, Next(line)) {}

  // Returns two[i] and three[i] in one word, for i up to 7.
  uint64_t Pair(int i) const { return ((U16x8)ZipLow<1>(two, three))[i]; }
};

// Filters the line that runs from the lowest left sample up to the corner, which is sample N, and then along the top.
template <int N>
LANES_INLINE Slopes AroundTheCorner(const Neighbours<N>& n) {
  const uint64_t upwards = __builtin_bswap64(n.left) >> (64 - 8 * N);
  const U8x16 next = FromWord(upwards >> 8 | uint64_t{n.corner} << 8 * (N - 1)) | ShiftUp<N>(n.top);
  return {ShiftUp<1>(next) | FromWord(upwards & 0xFF), next};
}

enum class Mode {
  Vertical,
  Horizontal,
  Dc,
  DiagonalDownLeft,
  DiagonalDownRight,
  VerticalRight,
  HorizontalDown,
  VerticalLeft,
  HorizontalUp,
};

// Predicts a block. In the directional modes, each row is a shifted copy of an earlier one, with new samples in the
// gap.
template <int N, Mode M>
LANES_INLINE void PredictBlock(uint8_t* dst, ptrdiff_t step, const Neighbours<N>& n, uint32_t avail) {
  const auto put = [&](int y, uint64_t row) { std::memcpy(dst + y * step, &row, N); };
  if constexpr (M == Mode::Vertical) {
    for (int y = 0; y < N; ++y) put(y, FirstSamples<N>(n.top));
  } else if constexpr (M == Mode::Horizontal) {
    for (int y = 0; y < N; ++y) put(y, Byte(n.left, y) * kEachByte);
  } else if constexpr (M == Mode::Dc) {
    const uint64_t mean = Mean<(N == 4 ? 2 : 3)>(Sum(FirstSamples<N>(n.top)), Sum(n.left), avail);
    for (int y = 0; y < N; ++y) put(y, mean * kEachByte);
  } else if constexpr (M == Mode::DiagonalDownLeft) {
    U8x16 row = Slopes(n.top).three;
    for (int y = 0; y < N; ++y, row = ShiftDown<1>(row)) StoreBytes<N>(dst + y * step, row);
  } else if constexpr (M == Mode::DiagonalDownRight) {
    U8x16 row = AroundTheCorner(n).three;
    for (int y = N - 1; y >= 0; --y, row = ShiftDown<1>(row)) StoreBytes<N>(dst + y * step, row);
  } else if constexpr (M == Mode::VerticalRight) {
    const Slopes slopes = AroundTheCorner(n);
    const uint64_t left = FirstSamples<N>(slopes.three);
    uint64_t rows[2] = {FirstSamples<N>(ShiftDown<N>(slopes.two)), FirstSamples<N>(ShiftDown<N - 1>(slopes.three))};
    for (int y = 0; y < N; ++y) {
      if (y >= 2) rows[y % 2] = rows[y % 2] << 8 | Byte(left, N - y);
      put(y, rows[y % 2]);
    }
  } else if constexpr (M == Mode::HorizontalDown) {
    const Slopes slopes = AroundTheCorner(n);
    uint64_t row = FirstSamples<N>(ShiftDown<N>(slopes.three));
    for (int y = 0; y < N; ++y) put(y, row = row << 16 | slopes.Pair(N - 1 - y));
  } else if constexpr (M == Mode::VerticalLeft) {
    const Slopes slopes(n.top);
    U8x16 rows[2] = {slopes.two, slopes.three};
    for (int y = 0; y < N; ++y) {
      StoreBytes<N>(dst + y * step, rows[y % 2]);
      rows[y % 2] = ShiftDown<1>(rows[y % 2]);
    }
  } else if constexpr (M == Mode::HorizontalUp) {
    const Slopes slopes(n.LeftLine());
    uint64_t row = Byte(n.left, N - 1) * kEachByte;
    for (int y = N - 1; y >= 0; --y) put(y, row = row << 16 | slopes.Pair(y));
  }
}

template <int N, Mode M>
void Block(uint8_t* dst, ptrdiff_t step, const uint8_t* top, uint32_t avail) {
  const uint64_t above = LoadAs<Row<N>>(top);
  const uint64_t right = avail & AVC_TOP_RIGHT ? LoadAs<Row<N>>(top + N) : top[N - 1] * kEachByte;
  const auto beside = static_cast<Row<N>>(Column<uint8_t, N>(dst - 1, step));
  const uint8_t corner = top[-1];
  if constexpr (N == 4) {
    PredictBlock<4, M>(dst, step, {Neighbours<4>::Extended<8>(above | right << 32), beside, corner}, avail);
  } else {
    PredictBlock<8, M>(dst, step, Filtered({(U8x16)U64x2{above, right}, beside, corner}, avail), avail);
  }
}

// --- Whole macroblocks ---

// The rows of a macroblock are 16 bytes long. They contain one component (luma) or two alternating ones (chroma).

inline void Fill(uint8_t* dst, ptrdiff_t step, int rows, U64x2 row) {
  for (int y = 0; y < rows; ++y) StoreBytes(dst + y * step, (U8x16)row);
}

template <int Components>
void MbVertical(uint8_t* dst, ptrdiff_t step, const uint8_t* top, uint32_t) {
  Fill(dst, step, 16 / Components, LoadAs<U64x2>(top));
}

template <int Components>
void MbHorizontal(uint8_t* dst, ptrdiff_t step, const uint8_t*, uint32_t) {
  for (int y = 0; y < 16 / Components; ++y, dst += step) {
    StoreBytes(dst, Repeated<Components>(dst - Components));
  }
}

// Sample (x, y) of the prediction is (origin + b * x + c * y) >> 5. The sum fits in 16 bits.
struct Plane {
  int origin, b, c;
};

// Computes the plane of one component from its neighbouring samples. Those in the row above are Pitch bytes apart.
template <int Components, int Pitch = Components>
LANES_INLINE Plane FitPlane(const uint8_t* top, const uint8_t* left, ptrdiff_t step) {
  constexpr int kHalf = 8 / Components, kLast = 2 * kHalf - 1, kScale = Components == 1 ? 5 : 34;
  const auto gradient = [corner = top[-Pitch]](const uint8_t* p, ptrdiff_t pitch) {
    int sum = kHalf * (p[kLast * pitch] - corner);
    for (int i = 1; i < kHalf; ++i) sum += i * (p[(kHalf - 1 + i) * pitch] - p[(kHalf - 1 - i) * pitch]);
    return (kScale * sum + 32) >> 6;
  };
  const int b = gradient(top, Pitch), c = gradient(left, step);
  return {16 * (top[kLast * Pitch] + left[kLast * step]) + 16 - (kHalf - 1) * (b + c), b, c};
}

template <int Components>
LANES_INLINE void PutPlane(uint8_t* dst, ptrdiff_t step, const Plane& even, const Plane& odd) {
  const I16x8 b = SplatPair(even.b, odd.b), c = SplatPair(even.c, odd.c);
  constexpr I16x8 kColumns = I16x8{0, 1, 2, 3, 4, 5, 6, 7} / int16_t{Components};
  I16x8 first = SplatPair(even.origin, odd.origin) + b * kColumns, second = first + b * Splat(8 / Components);
  for (int y = 0; y < 16 / Components; ++y, first += c, second += c)
    StoreBytes(dst + y * step, Pack(first >> 5, second >> 5));
}

template <int Components>
void MbPlane(uint8_t* dst, ptrdiff_t step, const uint8_t* top, uint32_t) {
  const Plane even = FitPlane<Components>(top, dst - Components, step);
  PutPlane<Components>(dst, step, even, Components == 1 ? even : FitPlane<Components>(top + 1, dst - 1, step));
}

inline void AvcIntra16x16PredDc(uint8_t* dst, ptrdiff_t step, const uint8_t* top, uint32_t avail) {
  uint32_t left = 0;
  for (int y = 0; y < 16; ++y) left += dst[y * step - 1];
  Fill(dst, step, 16,
       U64x2{} + Mean<4>(Sum(LoadAs<uint64_t>(top)) + Sum(LoadAs<uint64_t>(top + 8)), left, avail) * kEachByte);
}

}  // namespace intra_predictors

}  // namespace
}  // namespace tessel::lanes
