// The in-loop deblocking filter of one macroblock (H.264 8.7.2). Eight lines across an edge are filtered at once, one
// in each lane.
#include <algorithm>
#include <array>

#include "codec/avc/kernels/avc_kernels.h"
#include "codec/avc/kernels/lanes.h"

namespace tessel {

// Table 8-15, its ends repeated.
const uint8_t AvcChromaQpTable[76] = {0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  1,  2,  3,  4,  5,  6,
                                      7,  8,  9,  10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25,
                                      26, 27, 28, 29, 29, 30, 31, 32, 32, 33, 34, 34, 35, 35, 36, 36, 37, 37, 37,
                                      38, 38, 38, 39, 39, 39, 39, 39, 39, 39, 39, 39, 39, 39, 39, 39, 39, 39, 39};

namespace {

using namespace lanes;

// Table 8-16.
constexpr uint8_t kAlpha[52] = {0,  0,  0,  0,  0,  0,  0,   0,   0,   0,   0,   0,   0,   0,   0,   0,  4,  4,
                                5,  6,  7,  8,  9,  10, 12,  13,  15,  17,  20,  22,  25,  28,  32,  36, 40, 45,
                                50, 56, 63, 71, 80, 90, 101, 113, 127, 144, 162, 182, 203, 226, 255, 255};
constexpr uint8_t kBeta[52] = {0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0, 2,  2,
                               2,  3,  3,  3,  3,  4,  4,  4,  6,  6,  7,  7,  8,  8,  9,  9, 10, 10,
                               11, 11, 12, 12, 13, 13, 14, 14, 15, 15, 16, 16, 17, 17, 18, 18};
// Table 8-17 by bS.
constexpr uint8_t kTc0[52][4] = {
    {0, 0, 0, 0},    {0, 0, 0, 0},    {0, 0, 0, 0},   {0, 0, 0, 0},  {0, 0, 0, 0},   {0, 0, 0, 0},   {0, 0, 0, 0},
    {0, 0, 0, 0},    {0, 0, 0, 0},    {0, 0, 0, 0},   {0, 0, 0, 0},  {0, 0, 0, 0},   {0, 0, 0, 0},   {0, 0, 0, 0},
    {0, 0, 0, 0},    {0, 0, 0, 0},    {0, 0, 0, 0},   {0, 0, 0, 1},  {0, 0, 0, 1},   {0, 0, 0, 1},   {0, 0, 0, 1},
    {0, 0, 1, 1},    {0, 0, 1, 1},    {0, 1, 1, 1},   {0, 1, 1, 1},  {0, 1, 1, 1},   {0, 1, 1, 1},   {0, 1, 1, 2},
    {0, 1, 1, 2},    {0, 1, 1, 2},    {0, 1, 1, 2},   {0, 1, 2, 3},  {0, 1, 2, 3},   {0, 2, 2, 3},   {0, 2, 2, 4},
    {0, 2, 3, 4},    {0, 2, 3, 4},    {0, 3, 3, 5},   {0, 3, 4, 6},  {0, 3, 4, 6},   {0, 4, 5, 7},   {0, 4, 5, 8},
    {0, 4, 6, 9},    {0, 5, 7, 10},   {0, 6, 8, 11},  {0, 6, 8, 13}, {0, 7, 10, 14}, {0, 8, 11, 16}, {0, 9, 12, 18},
    {0, 10, 13, 20}, {0, 11, 15, 23}, {0, 13, 17, 25}};

constexpr uint32_t kBytes = 0x01010101;  // repeats a byte
constexpr uint32_t kStrong = 4 * kBytes;

// What one QP means for the samples of one component.
struct Thresholds {
  uint8_t alpha, beta;
  const uint8_t* tc0;

  Thresholds(int qp, const AvcDeblockInput& in) {
    const int index_a = std::clamp(qp + in.filter_offset_a, 0, 51);
    alpha = kAlpha[index_a];
    beta = kBeta[std::clamp(qp + in.filter_offset_b, 0, 51)];
    tc0 = kTc0[index_a];
  }
  bool Off() const { return alpha == 0 || beta == 0; }

  // tC0 for each of four strengths of 0 to 3.
  uint32_t Tc0(uint32_t strengths) const {
    const uint32_t odd = strengths & kBytes, high = strengths >> 1 & kBytes;
    return odd * tc0[1] + high * tc0[2] + (odd & high) * (0u + tc0[3] - tc0[1] - tc0[2]);
  }
};

// Of an edge between macroblocks of two QPs.
struct EdgeThresholds {
  Thresholds luma, cb, cr;

  EdgeThresholds(int p, int q, const AvcDeblockInput& in)
      : luma((p + q + 1) >> 1, in),
        cb(ChromaQp(p, q, in.chroma_qp_offset[0]), in),
        cr(ChromaQp(p, q, in.chroma_qp_offset[1]), in) {}
  static int ChromaQp(int p, int q, int offset) { return (AvcChromaQp(p + offset) + AvcChromaQp(q + offset) + 1) >> 1; }
};

// Thresholds by line.
struct Limits {
  U8x16 alpha, beta;
  U8x16 tc0, strength;  // not for strength 4
};

U8x16 Distance(U8x16 a, U8x16 b) { return Max(a, b) - Min(a, b); }

// All ones where a >= b.
U8x16 Reaches(U8x16 a, U8x16 b) { return (U8x16)(SubtractClipped(b, a) == 0); }
U8x16 Below(U8x16 a, U8x16 b) { return ~Reaches(a, b); }

// (a + 2 * b + c + 2) >> 2
U8x16 Smooth(U8x16 a, U8x16 b, U8x16 c) { return Average(Average(a, c) - ((a ^ c) & 1), b); }

bool Any(U8x16 mask) {
  const I64x2 halves = (I64x2)mask;
  return (halves[0] | halves[1]) != 0;
}

// --- Filters: p3 p2 p1 p0 | q0 q1 q2 q3 ---

// A step too large for the QP is the picture's own and stays.
U8x16 Filtered(U8x16 p1, U8x16 p0, U8x16 q0, U8x16 q1, const Limits& limits) {
  return ~(Reaches(Distance(p0, q0), limits.alpha) | Reaches(Distance(p1, p0), limits.beta) |
           Reaches(Distance(q1, q0), limits.beta));
}

// Moves p0 and q0 towards each other by ((q0 - p0) * 4 + p1 - q1 + 4) >> 3, but not more than tc. Averages of bytes
// keep the difference in 8 bits: `delta` is it plus 161.
void MoveTogether(U8x16 p1, U8x16& p0, U8x16& q0, U8x16 q1, U8x16 tc) {
  const U8x16 outer = Average(Average(Average(~q1, p1), SplatBytes(3)), (p0 ^ q0) & 1);
  const U8x16 delta = AddClipped(outer, Average(~p0, q0));
  const U8x16 up = Min(SubtractClipped(delta, SplatBytes(161)), tc);
  const U8x16 down = Min(SubtractClipped(SplatBytes(161), delta), tc);
  p0 = AddClipped(SubtractClipped(p0, down), up);
  q0 = AddClipped(SubtractClipped(q0, up), down);
}

// Moves p1 by (p2 + ((p0 + q0 + 1) >> 1) - 2 * p1) >> 1, but not more than tc0.
U8x16 MoveSecond(U8x16 p2, U8x16 p1, U8x16 middle, U8x16 tc0) {
  const U8x16 target = Average(p2, middle) - ((p2 ^ middle) & 1);
  return Min(Max(target, SubtractClipped(p1, tc0)), AddClipped(p1, tc0));
}

// Samples 1 to 6 of s are read, 2 to 5 may change.
[[gnu::always_inline]] inline bool FilterLuma(U8x16 s[8], const Limits& limits) {
  const U8x16 p2 = s[1], p1 = s[2], p0 = s[3], q0 = s[4], q1 = s[5], q2 = s[6];
  const U8x16 mask = Filtered(p1, p0, q0, q1, limits) & ~(U8x16)(limits.strength == 0);
  if (!Any(mask)) return false;
  const U8x16 tc0 = limits.tc0 & mask, middle = Average(p0, q0);
  const U8x16 ap = Below(Distance(p2, p0), limits.beta) & mask, aq = Below(Distance(q2, q0), limits.beta) & mask;
  s[2] = MoveSecond(p2, p1, middle, tc0 & ap);
  s[5] = MoveSecond(q2, q1, middle, tc0 & aq);
  MoveTogether(p1, s[3], s[4], q1, tc0 - ap - aq);  // the masks are -1
  return true;
}

// One side of a luma edge of strength 4, p3 p2 p1 p0 | a b, where it is flat.
void SmoothSide(const U8x16 side[4], U8x16 a, U8x16 b, U8x16 out[3]) {
  I16x8 half[2][3];
  for (int i = 0; i < 2; ++i) {
    const auto widen = [i](U8x16 v) { return i == 0 ? WidenLow(v) : WidenHigh(v); };
    const I16x8 p3 = widen(side[0]), p2 = widen(side[1]), p1 = widen(side[2]), p0 = widen(side[3]), q0 = widen(a);
    const I16x8 sum = p2 + p1 + p0 + q0 + 2;
    half[i][0] = (((p3 + p2) << 1) + sum + 2) >> 3;
    half[i][1] = sum >> 2;
    half[i][2] = (sum + p1 + p0 + q0 + widen(b) + 2) >> 3;
  }
  for (int i = 0; i < 3; ++i) out[i] = Pack(half[0][i], half[1][i]);
}

bool FilterLumaStrong(U8x16 s[8], const Limits& limits) {
  const U8x16 p1 = s[2], p0 = s[3], q0 = s[4], q1 = s[5];
  const U8x16 mask = Filtered(p1, p0, q0, q1, limits);
  if (!Any(mask)) return false;
  const U8x16 near = Below(Distance(p0, q0), (limits.alpha >> 2) + 2) & mask;
  const U8x16 ap = Below(Distance(s[1], p0), limits.beta) & near, aq = Below(Distance(s[6], q0), limits.beta) & near;
  const auto choose = [](U8x16 which, U8x16 yes, U8x16 no) { return (which & yes) | (~which & no); };
  const U8x16 p[4] = {s[0], s[1], p1, p0}, q[4] = {s[7], s[6], q1, q0};
  U8x16 flat_p[3], flat_q[3];
  SmoothSide(p, q0, q1, flat_p);
  SmoothSide(q, p0, p1, flat_q);
  s[1] = choose(ap, flat_p[0], s[1]);
  s[2] = choose(ap, flat_p[1], p1);
  s[3] = choose(ap, flat_p[2], choose(mask, Smooth(p0, p1, q1), p0));
  s[4] = choose(aq, flat_q[2], choose(mask, Smooth(q0, q1, p1), q0));
  s[5] = choose(aq, flat_q[1], q1);
  s[6] = choose(aq, flat_q[0], s[6]);
  return true;
}

[[gnu::always_inline]] inline bool FilterChroma(U8x16 p1, U8x16& p0, U8x16& q0, U8x16 q1, const Limits& limits) {
  const U8x16 mask = Filtered(p1, p0, q0, q1, limits) & ~(U8x16)(limits.strength == 0);
  if (!Any(mask)) return false;
  MoveTogether(p1, p0, q0, q1, (limits.tc0 + 1) & mask);
  return true;
}

bool FilterChromaStrong(U8x16 p1, U8x16& p0, U8x16& q0, U8x16 q1, const Limits& limits) {
  const U8x16 mask = Filtered(p1, p0, q0, q1, limits);
  if (!Any(mask)) return false;
  const U8x16 old_p0 = p0, old_q0 = q0;
  p0 = (mask & Smooth(old_p0, p1, q1)) | (~mask & old_p0);
  q0 = (mask & Smooth(old_q0, q1, p1)) | (~mask & old_q0);
  return true;
}

// --- Vertical edges: rows of eight bytes around the edge become vectors of one column each ---

void LoadColumns(const uint8_t* at, ptrdiff_t step, U8x16 columns[8]) {
  U8x16 a[8], b[8];
  for (int i = 0; i < 8; ++i) {
    a[i] = (U8x16)ZipLow(LoadBytes<8>(at + i * step), LoadBytes<8>(at + (i + 8) * step));
  }
  const auto zip = [](const U8x16 from[8], U8x16 to[8]) {  // doubles the rows that lie next to each other
    for (int i = 0; i < 4; ++i) {
      to[2 * i] = (U8x16)ZipLow(from[i], from[i + 4]);
      to[2 * i + 1] = (U8x16)ZipHigh(from[i], from[i + 4]);
    }
  };
  zip(a, b);
  zip(b, a);
  zip(a, columns);
}

// Columns 2 to 5 of the eight.
void StoreInnerColumns(uint8_t* at, ptrdiff_t step, const U8x16 columns[8]) {
  const auto store = [&](int y, I16x8 left, I16x8 right) {  // eight rows
    const I32x4 rows[2] = {ZipLow(left, right), ZipHigh(left, right)};
    for (int i = 0; i < 8; ++i) {
      const int32_t four = rows[i / 4][i % 4];
      std::memcpy(at + (y + i) * step + 2, &four, 4);
    }
  };
  store(0, ZipLow(columns[2], columns[3]), ZipLow(columns[4], columns[5]));
  store(8, ZipHigh(columns[2], columns[3]), ZipHigh(columns[4], columns[5]));
}

// All eight columns of eight rows; a vector holds two columns of each.
void StoreColumns(uint8_t* at, ptrdiff_t step, const I16x8 pairs[4]) {
  const auto store = [&](int y, I32x4 left, I32x4 right) {  // four rows
    const I64x2 rows[2] = {ZipLow(left, right), ZipHigh(left, right)};
    for (int i = 0; i < 4; ++i) {
      const int64_t eight = rows[i / 2][i % 2];
      std::memcpy(at + (y + i) * step, &eight, 8);
    }
  };
  store(0, ZipLow(pairs[0], pairs[1]), ZipLow(pairs[2], pairs[3]));
  store(4, ZipHigh(pairs[0], pairs[1]), ZipHigh(pairs[2], pairs[3]));
}

// --- Edges ---

enum class Edge { Vertical, Horizontal };

U8x16 FromWord(uint32_t word) { return (U8x16)I32x4{static_cast<int32_t>(word)}; }

template <Edge E>
void LumaEdge(uint8_t* q0, ptrdiff_t step, uint32_t strengths, const Thresholds& t) {
  // Each strength is that of four lines.
  const auto by_line = [](uint32_t word) {
    const I16x8 twice = ZipLow(FromWord(word), FromWord(word));
    return (U8x16)ZipLow(twice, twice);
  };
  const bool strong = strengths == kStrong;
  Limits limits{SplatBytes(t.alpha), SplatBytes(t.beta), {}, {}};
  if (!strong) limits.tc0 = by_line(t.Tc0(strengths)), limits.strength = by_line(strengths);
  U8x16 s[8];
  if constexpr (E == Edge::Vertical) {
    uint8_t* const at = q0 - 4;
    LoadColumns(at, step, s);
    if (!strong) {
      if (FilterLuma(s, limits)) StoreInnerColumns(at, step, s);
    } else if (FilterLumaStrong(s, limits)) {
      const I16x8 upper[4] = {ZipLow(s[0], s[1]), ZipLow(s[2], s[3]), ZipLow(s[4], s[5]), ZipLow(s[6], s[7])};
      const I16x8 lower[4] = {ZipHigh(s[0], s[1]), ZipHigh(s[2], s[3]), ZipHigh(s[4], s[5]), ZipHigh(s[6], s[7])};
      StoreColumns(at, step, upper);
      StoreColumns(at + 8 * step, step, lower);
    }
  } else {
    for (int i = 0; i < 8; ++i) s[i] = LoadBytes<16>(q0 + (i - 4) * step);
    if (!strong) {
      if (!FilterLuma(s, limits)) return;
      for (int i = 2; i < 6; ++i) std::memcpy(q0 + (i - 4) * step, &s[i], 16);
    } else if (FilterLumaStrong(s, limits)) {
      for (int i = 1; i < 7; ++i) std::memcpy(q0 + (i - 4) * step, &s[i], 16);
    }
  }
}

// Each strength is that of two lines of both components. On vertical edges the vectors hold the eight lines of Cb, then
// those of Cr; on horizontal ones Cb and Cr in turn.
template <Edge E>
void ChromaEdge(uint8_t* q0, ptrdiff_t step, uint32_t strengths, const Thresholds& cb, const Thresholds& cr) {
  const auto by_line = [](uint32_t for_cb, uint32_t for_cr) {
    if constexpr (E == Edge::Vertical) {
      const I64x2 b = (I64x2)ZipLow(FromWord(for_cb), FromWord(for_cb)),
                  r = (I64x2)ZipLow(FromWord(for_cr), FromWord(for_cr));
      return (U8x16)ZipLow(b, r);
    } else {
      const I16x8 pairs = ZipLow(FromWord(for_cb), FromWord(for_cr));
      return (U8x16)ZipLow(pairs, pairs);
    }
  };
  const bool strong = strengths == kStrong;
  Limits limits{by_line(cb.alpha * kBytes, cr.alpha * kBytes), by_line(cb.beta * kBytes, cr.beta * kBytes), {}, {}};
  if (!strong)
    limits.tc0 = by_line(cb.Tc0(strengths), cr.Tc0(strengths)), limits.strength = by_line(strengths, strengths);
  const auto filter = [&](U8x16 p1, U8x16& p0, U8x16& q, U8x16 q1) {
    return strong ? FilterChromaStrong(p1, p0, q, q1, limits) : FilterChroma(p1, p0, q, q1, limits);
  };
  if constexpr (E == Edge::Vertical) {
    uint8_t* const at = q0 - 4;
    const auto row = [&](int y) { return LoadBytes<8>(at + y * step); };
    const U8x16 y04 = (U8x16)ZipLow(row(0), row(4)), y15 = (U8x16)ZipLow(row(1), row(5));
    const U8x16 y26 = (U8x16)ZipLow(row(2), row(6)), y37 = (U8x16)ZipLow(row(3), row(7));
    const U8x16 even_p = (U8x16)ZipLow(y04, y26), even_q = (U8x16)ZipHigh(y04, y26);
    const U8x16 odd_p = (U8x16)ZipLow(y15, y37), odd_q = (U8x16)ZipHigh(y15, y37);
    U8x16 s[4] = {(U8x16)ZipLow(even_p, odd_p), (U8x16)ZipHigh(even_p, odd_p), (U8x16)ZipLow(even_q, odd_q),
                  (U8x16)ZipHigh(even_q, odd_q)};
    if (!filter(s[0], s[1], s[2], s[3])) return;
    const I16x8 pairs[4] = {ZipHalves(s[0]), ZipHalves(s[1]), ZipHalves(s[2]), ZipHalves(s[3])};
    StoreColumns(at, step, pairs);
  } else {
    U8x16 before = LoadBytes<16>(q0 - step), after = LoadBytes<16>(q0);
    if (!filter(LoadBytes<16>(q0 - 2 * step), before, after, LoadBytes<16>(q0 + step))) return;
    std::memcpy(q0 - step, &before, 16);
    std::memcpy(q0, &after, 16);
  }
}

// Edges first to last - 1 of one direction.
template <Edge E>
void Edges(const uint32_t edges[4], int first, int last, const EdgeThresholds& t, uint8_t* luma, uint8_t* chroma,
           ptrdiff_t step) {
  const ptrdiff_t along = E == Edge::Vertical ? 1 : step;
  for (int e = first; e < last; ++e) {
    if (edges[e] == 0) continue;
    if (!t.luma.Off()) LumaEdge<E>(luma + 4 * e * along, step, edges[e], t.luma);
    if (e % 2 != 0 || (t.cb.Off() && t.cr.Off())) continue;
    ChromaEdge<E>(chroma + (E == Edge::Vertical ? 4 * e : 2 * e * step), step, edges[e], t.cb, t.cr);
  }
}

void DeblockMb(const AvcDeblockInput& in, const AvcMbBoundaryStrengths& strengths, uint8_t* luma, uint8_t* chroma,
               ptrdiff_t step) {
  if (strengths.any == 0) return;
  const uint32_t* const vertical = strengths.edges;
  const uint32_t* const horizontal = strengths.edges + 4;
  const int qp = in.mb->qp;
  const EdgeThresholds inner(qp, qp, in);
  const auto with = [&](const AvcMbEdgeInfo& mb) { return mb.qp == qp ? inner : EdgeThresholds(mb.qp, qp, in); };
  if (vertical[0] != 0) Edges<Edge::Vertical>(vertical, 0, 1, with(*in.left), luma, chroma, step);
  Edges<Edge::Vertical>(vertical, 1, 4, inner, luma, chroma, step);
  if (horizontal[0] != 0) Edges<Edge::Horizontal>(horizontal, 0, 1, with(*in.top), luma, chroma, step);
  Edges<Edge::Horizontal>(horizontal, 1, 4, inner, luma, chroma, step);
}

}  // namespace

void AvcInstallDeblocking(AvcDspTable& table) {
  table.AvcBoundaryStrength = AvcBoundaryStrength;
  table.AvcDeblockMb = DeblockMb;
}

}  // namespace tessel
