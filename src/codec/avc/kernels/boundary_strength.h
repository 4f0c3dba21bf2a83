// Computes how strongly each edge of a macroblock is deblocked (H.264 8.7.2.1). The four pairs of blocks along an edge
// are compared at once and without branches, because a processor cannot predict where the motion differs in a busy
// scene.
#pragma once

#include "codec/avc/kernels/avc_dsp.h"
#include "codec/common/lanes.h"

namespace tessel {
namespace {

using namespace lanes;

// The strength is 1 if the motion differs, 2 if one of the two blocks has coefficients, 3 if one is intra-predicted,
// and 4 if one is intra-predicted at the edge of a macroblock.
constexpr int kCodedStrength = 2;
constexpr uint32_t kIntraEdge = 0x03030303, kIntraMbEdge = 0x04040404;

enum Direction { kVertical, kHorizontal };  // of an edge

// Returns the strength of an edge between two macroblocks if one of them is intra-predicted. The rows of a field are
// too far apart for the strongest filter.
template <Direction D>
uint32_t IntraMbEdge(const AvcDeblockInput& in) {
  return D == kHorizontal && in.field_picture ? kIntraEdge : kIntraMbEdge;
}

// The motion of four 4x4 blocks beside an edge, for one list. Each block has a 32-bit lane.
struct Motion {
  I16x8 mv;
  I32x4 picture;
};

// Loads the motion of the four blocks in column or row `Line` of a macroblock.
template <Direction D, int Line>
LANES_INLINE Motion LoadMotion(const AvcMbEdgeInfo& mb, int list) {
  const U8x16 bytes = LoadBytes<4>(mb.ref_id[list]), words = ZipLow<1>(bytes, bytes);
  const auto pictures = (I32x4)ZipLow<2>(words, words);
  const auto rows = LoadAs<std::array<I16x8, 4>>(mb.mv[list]);
  constexpr int k = Line / 2;
  if constexpr (D == kVertical) {
    return {Riffle<4, 2>(rows)[Line], __builtin_shufflevector(pictures, pictures, k, k, k + 2, k + 2)};
  }
  return {rows[Line], __builtin_shufflevector(pictures, pictures, 2 * k, 2 * k, 2 * k + 1, 2 * k + 1)};
}

// Returns 0 for blocks with the same reference and similar vectors, and a non-zero value for the others. Vectors are
// similar if their difference has no bit of `far`.
LANES_INLINE I32x4 Difference(const Motion& p, const Motion& q, I16x8 far) {
  return (I32x4)(Sub(Max(p.mv, q.mv), Min(p.mv, q.mv)) & far) | (p.picture ^ q.picture);
}

// Returns 1 for blocks whose motion differs across edge number `Edge` of macroblock q, and 0 for the others. p is the
// macroblock before the edge. An unused list is treated like a reference to a picture of its own, so the number of
// vectors needs no separate test.
template <int Lists, Direction D, int Edge>
LANES_INLINE I16x8 MotionStrength(const AvcMbEdgeInfo& p, const AvcMbEdgeInfo& q, I16x8 far) {
  constexpr int kBefore = (Edge + 3) % 4;
  const Motion p0 = LoadMotion<D, kBefore>(p, 0), q0 = LoadMotion<D, Edge>(q, 0);
  if constexpr (Lists == 1) return (I16x8)((Difference(p0, q0, far) == 0) + 1);
  const Motion p1 = LoadMotion<D, kBefore>(p, 1), q1 = LoadMotion<D, Edge>(q, 1);
  const I32x4 straight = (Difference(p0, q0, far) | Difference(p1, q1, far)) == 0;
  const I32x4 crossed = (Difference(p0, q1, far) | Difference(p1, q0, far)) == 0;
  return (I16x8)((straight | crossed) + 1);
}

// Returns the strengths of the four edges of a direction: 2 if a block on either side has coefficients, otherwise 0.
template <Direction D>
LANES_INLINE U8x16 CodedStrengths(const AvcMbEdgeInfo& before, const AvcMbEdgeInfo& mb) {
  // First compute one bit for each block, which belongs to the edge to the left of the block or above it.
  constexpr int kFirstColumn = 0x1111, kEvenColumns = 0x5555, kEvenRows = 0x0F0F;
  int bits = mb.coded;
  bits |= D == kVertical ? (bits << 1 & ~kFirstColumn) | (before.coded >> 3 & kFirstColumn)
                         : bits << 4 | before.coded >> 12;
  bits &= !mb.transform8x8 ? ~0 : D == kVertical ? kEvenColumns : kEvenRows;
  // Then expand each bit to a byte.
  const auto both = (U8x16)Splat(bits);
  if constexpr (D == kVertical) {
    constexpr U8x16 kBit = {1, 16, 1, 16, 2, 32, 2, 32, 4, 64, 4, 64, 8, 128, 8, 128};
    return (U8x16)((ZipLow<1>(both, both) & kBit) == kBit) & kCodedStrength;
  }
  constexpr U8x16 kBit = {1, 2, 4, 8, 16, 32, 64, 128, 1, 2, 4, 8, 16, 32, 64, 128};
  const U8x16 twice = ZipLow<1>(both, both), four_times = ZipLow<2>(twice, twice);
  return (U8x16)((ZipLow<4>(four_times, four_times) & kBit) == kBit) & kCodedStrength;
}

// Returns the strengths of the four edges of a direction in an inter macroblock. Motion is only compared at every
// `Spacing`th edge, because the others are inside partitions.
template <int Lists, Direction D, int Spacing>
LANES_INLINE U8x16 InterEdges(const AvcDeblockInput& in) {
  const AvcMbEdgeInfo& mb = *in.mb;
  const AvcMbEdgeInfo* const neighbour = D == kVertical ? in.left : in.top;
  const AvcMbEdgeInfo& before = neighbour != nullptr ? *neighbour : mb;
  // A difference of one sample or more has one of these bits. In a field, half a sample is enough vertically.
  const I16x8 far = in.field_picture ? SplatPair(~3, ~1) : SplatPair(~3, ~3);
  I16x8 motion[4] = {MotionStrength<Lists, D, 0>(before, mb, far)};
  if constexpr (Spacing <= 2) motion[2] = MotionStrength<Lists, D, 2>(mb, mb, far);
  if constexpr (Spacing == 1) {
    motion[1] = MotionStrength<Lists, D, 1>(mb, mb, far);
    motion[3] = MotionStrength<Lists, D, 3>(mb, mb, far);
  }
  U8x16 edges = Pack((I16x8)Pack(motion[0], motion[1]), (I16x8)Pack(motion[2], motion[3]));
  edges = Max(edges, CodedStrengths<D>(before, mb));
  edges = Max(edges, FromWord(IntraMbEdge<D>(in) * before.intra));
  return neighbour != nullptr ? edges : edges & ~FromWord(~0U);
}

template <int Lists, int Spacing>
void InterStrengths(const AvcDeblockInput& in, AvcMbBoundaryStrengths& strengths) {
  const U8x16 vertical = InterEdges<Lists, kVertical, Spacing>(in),
              horizontal = InterEdges<Lists, kHorizontal, Spacing>(in);
  StoreBytes(strengths.edges, vertical);
  StoreBytes(strengths.edges + 4, horizontal);
  strengths.any = Any(vertical | horizontal);
}

// Returns true if the macroblock and its left and upper neighbours are undivided, have no coefficients and have the
// same motion. With a fixed camera, most macroblocks are like that. Always returns false if there are two lists.
inline bool MovesWithNeighbours(const AvcDeblockInput& in) {
  if (in.list_count != 1 || in.left == nullptr || in.top == nullptr) return false;
  const AvcMbEdgeInfo& mb = *in.mb;
  const auto difference = [&mb](const AvcMbEdgeInfo& other) -> uint32_t {
    return other.intra | other.partitions | other.coded | (other.ref_id[0][0] ^ mb.ref_id[0][0]) |
           (LoadAs<uint32_t>(other.mv) ^ LoadAs<uint32_t>(mb.mv));
  };
  static_assert(kAvcOne16x16 == 0);
  return (mb.partitions | mb.coded | difference(*in.left) | difference(*in.top)) == 0;
}

inline void InterBoundaryStrength(const AvcDeblockInput& in, AvcMbBoundaryStrengths& strengths) {
  if (MovesWithNeighbours(in)) {
    strengths = {};
    return;
  }
  const bool small = in.mb->partitions == kAvcBelow8x8;
  // A branch that skips the middle edges is only worthwhile with two lists.
  if (in.list_count == 1) return small ? InterStrengths<1, 1>(in, strengths) : InterStrengths<1, 2>(in, strengths);
  if (in.mb->partitions == kAvcOne16x16) return InterStrengths<2, 4>(in, strengths);
  return small ? InterStrengths<2, 1>(in, strengths) : InterStrengths<2, 2>(in, strengths);
}

inline void IntraBoundaryStrength(const AvcDeblockInput& in, AvcMbBoundaryStrengths& strengths) {
  const uint32_t left = in.left != nullptr ? IntraMbEdge<kVertical>(in) : 0;
  const uint32_t top = in.top != nullptr ? IntraMbEdge<kHorizontal>(in) : 0;
  const uint32_t odd = in.mb->transform8x8 ? 0 : kIntraEdge;
  strengths = {.edges = {left, odd, kIntraEdge, odd, top, odd, kIntraEdge, odd}, .any = 1};
}

}  // namespace
}  // namespace tessel
