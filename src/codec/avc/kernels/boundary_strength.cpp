// How strongly each edge of a macroblock is deblocked (H.264 8.7.2.1).
#include "codec/avc/kernels/avc_kernels.h"
#include "codec/avc/kernels/lanes.h"

namespace tessel {
namespace {

using namespace lanes;

// Four strengths of one edge in a word, the first in the low byte.
constexpr uint32_t kOnes = 0x01010101;

// A 2 for each set bit of a nibble.
constexpr uint32_t Twos(uint32_t nibble) { return (nibble * 0x00204081 & kOnes) << 1; }

enum class Edge { Vertical, Horizontal };

// Four 4x4 blocks beside an edge: a column or a row of a macroblock.
template <Edge E>
struct BlockLine {
  const AvcMbEdgeInfo& mb;
  int index;

  I16x8 Mv(int list) const {
    const AvcMv* const mv = mb.mv[list] + (E == Edge::Vertical ? index : 4 * index);
    if constexpr (E == Edge::Horizontal) return LoadAs<I16x8>(mv);
    const auto at = [mv](int block) { return LoadAs<int32_t>(mv + block); };
    return (I16x8)I32x4{at(0), at(4), at(8), at(12)};
  }
  int Ref(int list, int half) const {
    return mb.ref_id[list][E == Edge::Vertical ? 2 * half + (index >> 1) : (index & 2) + half];
  }
};

// A 1 for each pair of vectors that are a sample or more apart; a difference up to `limit` counts as none.
uint32_t Apart(I16x8 a, I16x8 b, I16x8 limit) {
  const I32x4 apart = (I32x4)(Sub(Max(a, b), Min(a, b)) > limit) != 0;
  const I64x2 bits = (I64x2)(apart & I32x4{1, 1 << 8, 1 << 16, 1 << 24});
  const auto both = static_cast<uint64_t>(bits[0] | bits[1]);
  return static_cast<uint32_t>(both | both >> 32);
}

// A 1 where the blocks on both sides refer to different pictures, to a different number of them, or move apart.
template <Edge E>
uint32_t DifferentMotion(BlockLine<E> p, BlockLine<E> q, int lists, I16x8 limit) {
  // By halves of the edge: whether the references agree list by list, or crosswise.
  uint32_t straight = 0, crossed = 0;
  for (int half = 0; half < 2; ++half) {
    const uint32_t here = (kOnes & 0xFFFF) << 16 * half;
    const int p0 = p.Ref(0, half), q0 = q.Ref(0, half);
    if (lists == 1) {
      if (p0 == q0) straight |= here;
      continue;
    }
    const int p1 = p.Ref(1, half), q1 = q.Ref(1, half);
    if (p0 == q0 && p1 == q1) straight |= here;
    if (p0 == q1 && p1 == q0) crossed |= here;
  }
  uint32_t same = 0;
  if (straight != 0) {
    uint32_t apart = Apart(p.Mv(0), q.Mv(0), limit);
    if (lists == 2) apart |= Apart(p.Mv(1), q.Mv(1), limit);
    same = straight & ~apart;
  }
  if (crossed != 0) same |= crossed & ~(Apart(p.Mv(0), q.Mv(1), limit) | Apart(p.Mv(1), q.Mv(0), limit));
  return kOnes & ~same;
}

// Which inner edges can hold different motion, by direction and partition kind: bit i edge i.
constexpr uint8_t kMotionEdges[2][5] = {{0, 0, 4, 4, 14}, {0, 4, 0, 4, 14}};

// Returns all strengths in one.
template <Edge E>
uint32_t InterEdges(const AvcDeblockInput& in, uint32_t strengths[4]) {
  constexpr bool kHorizontal = E == Edge::Horizontal;
  const AvcMbEdgeInfo& mb = *in.mb;
  const int16_t x = 3, y = in.field_picture ? 1 : 3;
  const I16x8 limit = {x, y, x, y, x, y, x, y};
  // The coefficient bits of four blocks along an edge, as a nibble.
  const auto coded = [](uint32_t bits, int e) {
    return kHorizontal ? bits >> 4 * e & 15 : (bits >> e & 0x1111) * 0x1248 >> 12 & 15;
  };
  const auto strength = [&](const AvcMbEdgeInfo& before, int e, bool motion) {
    const int last = (e - 1) & 3;
    const uint32_t twos = Twos(coded(mb.coded, e) | coded(before.coded, last));
    if (!motion || twos == 2 * kOnes) return twos;
    return twos | (DifferentMotion<E>({before, last}, {mb, e}, in.list_count, limit) & ~(twos >> 1));
  };
  strengths[0] = strengths[1] = strengths[2] = strengths[3] = 0;
  uint32_t any = 0;
  if (const AvcMbEdgeInfo* const neighbour = kHorizontal ? in.top : in.left; neighbour != nullptr) {
    any = !neighbour->intra ? strength(*neighbour, 0, true) : kHorizontal && in.field_picture ? 3 * kOnes : 4 * kOnes;
    strengths[0] = any;
  }
  const uint32_t motion = kMotionEdges[kHorizontal][mb.partitions];
  if (mb.coded == 0 && motion == 0) return any;
  for (int e = 1; e < 4; ++e) {
    if (e == 2 || !mb.transform8x8) any |= strengths[e] = strength(mb, e, motion >> e & 1);
  }
  return any;
}

uint32_t IntraEdges(const AvcDeblockInput& in, uint32_t strengths[8]) {
  strengths[0] = in.left == nullptr ? 0 : 4 * kOnes;
  strengths[4] = in.top == nullptr ? 0 : in.field_picture ? 3 * kOnes : 4 * kOnes;
  strengths[2] = strengths[6] = 3 * kOnes;
  strengths[1] = strengths[3] = strengths[5] = strengths[7] = in.mb->transform8x8 ? 0 : 3 * kOnes;
  return 3 * kOnes;
}

}  // namespace

void AvcBoundaryStrength(const AvcDeblockInput& in, AvcMbBoundaryStrengths& strengths) {
  uint32_t* const edges = strengths.edges;
  if (in.mb->intra) {
    strengths.any = IntraEdges(in, edges);
  } else {
    strengths.any = InterEdges<Edge::Vertical>(in, edges) | InterEdges<Edge::Horizontal>(in, edges + 4);
  }
}

}  // namespace tessel
