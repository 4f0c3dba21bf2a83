#include <array>
#include <set>

#include "codec/avc/kernels/kernel_test.h"

namespace tessel {
namespace {

class Deblock : public KernelTest {
 protected:
  AvcMbEdgeInfo MakeMb(int list_count) {
    AvcMbEdgeInfo mb{};
    mb.intra = Random(0, 5) == 0;
    mb.transform8x8 = Random(0, 2) == 0;
    mb.partitions = static_cast<uint8_t>(Random(0, mb.transform8x8 ? 3 : 4));
    mb.qp = static_cast<uint8_t>(Random(0, 51));
    mb.coded = static_cast<uint16_t>(random() & random() & random());
    if (mb.transform8x8) mb.coded = static_cast<uint16_t>((mb.coded & 0x0505) * 0x33);
    for (int block = 0; block < 16 && !mb.intra; ++block) {
      // The first block of the partition says what it moves by.
      constexpr int kFirst[5][2] = {{0, 0}, {8, 0}, {0, 2}, {8, 2}, {12, 3}};
      const int first = (block & kFirst[mb.partitions][0]) | (block & kFirst[mb.partitions][1]);
      const int quarter = (block >> 3) * 2 + (block >> 1 & 1);
      if (first != block) {
        for (int list = 0; list < 2; ++list) {
          mb.mv[list][block] = mb.mv[list][first];
          mb.ref_id[list][quarter] = mb.ref_id[list][(first >> 3) * 2 + (first >> 1 & 1)];
        }
        continue;
      }
      const int lists = list_count == 1 ? 1 : Random(1, 3);
      for (int list = 0; list < 2; ++list) {
        if (block % 2 == 0 && block / 4 % 2 == 0) mb.ref_id[list][quarter] = lists >> list & 1 ? Random(0, 1) : -1;
        if (mb.ref_id[list][quarter] < 0) continue;
        mb.mv[list][block] = {static_cast<int16_t>(Random(0, 4)), static_cast<int16_t>(Random(0, 4))};
      }
    }
    return mb;
  }
};

// H.264 8.7.2.1 for the blocks on both sides of an edge.
int Strength(const AvcMbEdgeInfo& p_mb, int p, const AvcMbEdgeInfo& q_mb, int q, bool mb_edge, bool horizontal,
             const AvcDeblockInput& in) {
  if (p_mb.intra || q_mb.intra) return mb_edge && !(in.field_picture && horizontal) ? 4 : 3;
  if ((p_mb.coded >> p | q_mb.coded >> q) & 1) return 2;
  using Motion = std::pair<int, AvcMv>;  // picture, vector
  const auto motion = [](const AvcMbEdgeInfo& mb, int block) {
    std::vector<Motion> all;
    for (int list = 0; list < 2; ++list) {
      const int ref = mb.ref_id[list][(block >> 3) * 2 + (block >> 1 & 1)];
      if (ref >= 0) all.push_back({ref, mb.mv[list][block]});
    }
    return all;
  };
  const auto far = [&](AvcMv a, AvcMv b) {
    return std::abs(a.x - b.x) >= 4 || std::abs(a.y - b.y) >= (in.field_picture ? 2 : 4);
  };
  const auto a = motion(p_mb, p), b = motion(q_mb, q);
  if (a.size() != b.size()) return 1;
  const auto pairs = [&](size_t swap) {  // 0 when this way of pairing the vectors finds the same motion
    for (size_t i = 0; i < a.size(); ++i) {
      const Motion& other = b[i ^ swap];
      if (a[i].first != other.first || far(a[i].second, other.second)) return 1;
    }
    return 0;
  };
  return pairs(0) && (a.size() == 1 || pairs(1));
}

TEST_P(Deblock, FindsTheStrengthOfEveryEdge) {
  for (int i = 0; i < 20000; ++i) {
    AvcDeblockInput in;
    in.list_count = i % 2 + 1;
    in.field_picture = i % 3 == 0;
    const AvcMbEdgeInfo mb = MakeMb(in.list_count), left = MakeMb(in.list_count), top = MakeMb(in.list_count);
    in.mb = &mb;
    in.left = Random(0, 7) ? &left : nullptr;
    in.top = Random(0, 7) ? &top : nullptr;
    std::array<std::array<int, 4>, 8> expected{}, result{};
    for (int e = 0; e < 8; ++e) {
      const bool horizontal = e >= 4, mb_edge = e % 4 == 0;
      const AvcMbEdgeInfo* before = !mb_edge ? &mb : horizontal ? in.top : in.left;
      if (before == nullptr || (e % 2 == 1 && mb.transform8x8)) continue;
      for (int k = 0; k < 4; ++k) {
        const int across = horizontal ? 4 : 1, along = horizontal ? 1 : 4;
        expected[e][k] = Strength(*before, k * along + (e + 3) % 4 * across, mb, k * along + e % 4 * across, mb_edge,
                                  horizontal, in);
      }
    }
    AvcMbBoundaryStrengths strengths;
    kernels.dsp.AvcBoundaryStrength(in, strengths);
    for (int e = 0; e < 8; ++e) {
      for (int k = 0; k < 4; ++k) result[e][k] = strengths.edges[e] >> 8 * k & 0xFF;
    }
    ASSERT_EQ(result, expected) << "round " << i;
    ASSERT_EQ(strengths.any != 0, (result != decltype(result){})) << "round " << i;
  }
}

// H.264 8.7.2.2 to 8.7.2.4 for one line across an edge.
void FilterLine(uint8_t* q, ptrdiff_t across, int bs, bool chroma, int qp, const AvcDeblockInput& in) {
  // Tables 8-16 and 8-17 from index 16 on.
  constexpr int kAlpha[] = {4,  4,  5,  6,  7,  8,  9,  10, 12,  13,  15,  17,  20,  22,  25,  28,  32,  36,
                            40, 45, 50, 56, 63, 71, 80, 90, 101, 113, 127, 144, 162, 182, 203, 226, 255, 255};
  constexpr int kBeta[] = {2,  2,  2,  3,  3,  3,  3,  4,  4,  4,  6,  6,  7,  7,  8,  8,  9,  9,
                           10, 10, 11, 11, 12, 12, 13, 13, 14, 14, 15, 15, 16, 16, 17, 17, 18, 18};
  constexpr int kTc0[][36] = {
      {0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 4, 4, 4, 5, 6, 6, 7, 8, 9, 10, 11, 13},
      {0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1,  1,  1,  2,  2,  2,
       2, 3, 3, 3, 4, 4, 5, 5, 6, 7, 8, 8, 10, 11, 12, 13, 15, 17},
      {0, 1, 1, 1, 1, 1, 1, 1, 1, 1,  1,  2,  2,  2,  2,  3,  3,  3,
       4, 4, 4, 5, 6, 6, 7, 8, 9, 10, 11, 13, 14, 16, 18, 20, 23, 25}};
  const int a = std::clamp(qp + in.filter_offset_a, 0, 51) - 16, b = std::clamp(qp + in.filter_offset_b, 0, 51) - 16;
  if (bs == 0 || a < 0 || b < 0) return;
  const int alpha = kAlpha[a], beta = kBeta[b];
  uint8_t* p = q - across;
  const auto p_at = [&](int i) -> int { return p[-i * across]; };
  const auto q_at = [&](int i) -> int { return q[i * across]; };
  const int p0 = p_at(0), p1 = p_at(1), q0 = q_at(0), q1 = q_at(1);
  if (std::abs(p0 - q0) >= alpha || std::abs(p1 - p0) >= beta || std::abs(q1 - q0) >= beta) return;
  const int p2 = chroma ? 0 : p_at(2), q2 = chroma ? 0 : q_at(2);
  const bool ap = !chroma && std::abs(p2 - p0) < beta, aq = !chroma && std::abs(q2 - q0) < beta;
  const auto set = [&](uint8_t* at, int v) { *at = static_cast<uint8_t>(v); };
  if (bs < 4) {
    const int tc0 = kTc0[bs - 1][a], tc = chroma ? tc0 + 1 : tc0 + ap + aq;
    const int delta = std::clamp((4 * (q0 - p0) + p1 - q1 + 4) >> 3, -tc, tc);
    set(p, Clip1(p0 + delta)), set(q, Clip1(q0 - delta));
    if (ap) set(p - across, p1 + std::clamp((p2 + ((p0 + q0 + 1) >> 1) - 2 * p1) >> 1, -tc0, tc0));
    if (aq) set(q + across, q1 + std::clamp((q2 + ((p0 + q0 + 1) >> 1) - 2 * q1) >> 1, -tc0, tc0));
    return;
  }
  const bool small = std::abs(p0 - q0) < (alpha >> 2) + 2;
  const int p3 = ap && small ? p_at(3) : 0, q3 = aq && small ? q_at(3) : 0;
  set(p, ap && small ? (p2 + 2 * p1 + 2 * p0 + 2 * q0 + q1 + 4) >> 3 : (2 * p1 + p0 + q1 + 2) >> 2);
  set(q, aq && small ? (p1 + 2 * p0 + 2 * q0 + 2 * q1 + q2 + 4) >> 3 : (2 * q1 + q0 + p1 + 2) >> 2);
  if (ap && small)
    set(p - across, (p2 + p1 + p0 + q0 + 2) >> 2), set(p - 2 * across, (2 * p3 + 3 * p2 + p1 + p0 + q0 + 4) >> 3);
  if (aq && small)
    set(q + across, (p0 + q0 + q1 + q2 + 2) >> 2), set(q + 2 * across, (2 * q3 + 3 * q2 + q1 + q0 + p0 + 4) >> 3);
}

TEST_P(Deblock, FiltersEveryLineOfAMacroblock) {
  constexpr ptrdiff_t kStep = 37;
  int changed = 0;
  for (int i = 0; i < 6000; ++i) {
    AvcMbEdgeInfo mb{}, left{}, top{};
    AvcDeblockInput in;
    in.mb = &mb, in.left = &left, in.top = &top;
    const int qp = Random(10, 51);
    for (AvcMbEdgeInfo* info : {&mb, &left, &top})
      info->qp = static_cast<uint8_t>(std::clamp(qp + Random(-3, 3), 0, 51));
    in.filter_offset_a = 2 * Random(-6, 6), in.filter_offset_b = 2 * Random(-6, 6);
    in.chroma_qp_offset[0] = Random(-12, 12), in.chroma_qp_offset[1] = Random(-12, 12);
    AvcMbBoundaryStrengths strengths{};
    for (int e = 0; e < 8; ++e) {
      const bool strong = e % 4 == 0 && Random(0, 1);
      for (int k = 0; k < 4; ++k) strengths.edges[e] |= (strong ? 4u : random() % 4) << 8 * k;
      strengths.any |= strengths.edges[e];
    }
    const Content content = i % 8 == 0 ? Content::Extreme : Content::Smooth;
    auto luma = MakeBytes(random, 20 * kStep, content), chroma = MakeBytes(random, 10 * kStep, content);
    const auto luma_before = luma;
    auto expected_luma = luma, expected_chroma = chroma;
    uint8_t* l = expected_luma.data() + 4 * kStep + 4;
    uint8_t* c = expected_chroma.data() + 2 * kStep + 4;
    for (int e = 0; e < 8; ++e) {
      const bool vertical = e < 4;
      const int other = e % 4 != 0 ? mb.qp : vertical ? left.qp : top.qp;
      for (int line = 0; line < 16; ++line) {
        const int bs = strengths.edges[e] >> 8 * (line / 4) & 0xFF, at = 4 * (e % 4);
        FilterLine(vertical ? l + line * kStep + at : l + at * kStep + line, vertical ? 1 : kStep, bs, false,
                   (mb.qp + other + 1) >> 1, in);
        if (e % 2 == 1 || line >= 8) continue;
        for (int plane = 0; plane < 2; ++plane) {
          const auto qpc = [&](int luma_qp) {
            constexpr int kAbove29[] = {29, 30, 31, 32, 32, 33, 34, 34, 35, 35, 36,
                                        36, 37, 37, 37, 38, 38, 38, 39, 39, 39, 39};
            const int index = std::clamp(luma_qp + in.chroma_qp_offset[plane], 0, 51);
            return index < 30 ? index : kAbove29[index - 30];
          };
          uint8_t* q = vertical ? c + line * kStep + at : c + at / 2 * kStep + 2 * line;
          FilterLine(q + plane, vertical ? 2 : kStep, strengths.edges[e] >> 8 * (line / 2) & 0xFF, true,
                     (qpc(mb.qp) + qpc(other) + 1) >> 1, in);
        }
      }
    }
    kernels.dsp.AvcDeblockMb(in, strengths, luma.data() + 4 * kStep + 4, chroma.data() + 2 * kStep + 4, kStep);
    ASSERT_EQ(luma, expected_luma) << "round " << i;
    ASSERT_EQ(chroma, expected_chroma) << "round " << i;
    changed += luma != luma_before;
  }
  EXPECT_GT(changed, 3000);
}

INSTANTIATE_FOR_KERNEL_SETS(Deblock);

}  // namespace
}  // namespace tessel
