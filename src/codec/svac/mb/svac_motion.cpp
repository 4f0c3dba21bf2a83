#include "codec/svac/mb/svac_motion.h"

#include <algorithm>
#include <cstdlib>

namespace tessel {
namespace {

constexpr SvacPartition kWholeMb = {5, 3, SvacMvRule::kDirect, SvacShape::k16x16};

void SVACDEC_PredictDirectSpatial(SvacDecoder& d, int cell, int list) {
  d.motionGrid[list][cell] = SvacPredictMv(d, list, kWholeMb, 0);
}

// Derives the vectors of both lists from that of the co-located block, scaled by the distances of the references. In a
// field, the earlier reference has the parity of the field that the co-located block refers to, and the later one has
// the field's own parity.
void SVACDEC_TemporalDirect(SvacDecoder& d, int cell, const SvacMotionCell& colocated) {
  const int distance = colocated.refDistance & kSvacPicNumMask;
  const int64_t k = distance == 0 ? 0 : 16384 / distance;
  for (int list = 0; list < 2; ++list) {
    const int ref_idx = !d.slice.fieldPicFlag ? 0 : list == 0 ? colocated.refIdx & 1 : d.slice.bottomFieldFlag;
    const int own_distance = d.refList[list].refListDistance[ref_idx];
    const auto share = [&](int v) {
      const int sign = (v > 0) - (v < 0);
      return static_cast<int16_t>((list == 0 ? sign : -sign) * ((k * std::abs(v) * own_distance + k - 1) >> 14));
    };
    d.motionGrid[list][cell] = {{share(colocated.mv.x), share(colocated.mv.y)},
                                static_cast<int16_t>(own_distance),
                                static_cast<int8_t>(ref_idx)};
  }
}

// Does the same as SVACDEC_TemporalDirect if one of the two pictures is a frame and the other one has fields.
void SVACDEC_TemporalDirectField(SvacDecoder& d, int cell, SvacMotionCell colocated) {
  if (d.slice.fieldPicFlag) {
    colocated.mv.y /= 2;
    colocated.refIdx = 1;  // each field of a frame refers to one of the same parity
  } else {
    colocated.mv.y = static_cast<int16_t>(2 * colocated.mv.y);
    colocated.refDistance += colocated.refDistance & 1;  // distance to the frame that contains the reference
  }
  SVACDEC_TemporalDirect(d, cell, colocated);
}

// Returns the index of the co-located block in mbMotion. A field has half as many rows of blocks as its frame.
int ColocatedBlock(const SvacDecoder& d, int block) {
  const int row = (2 * d.mbY + block / 2) << d.slice.fieldPicFlag >> d.colocatedField;
  return 4 * (row / 2 * d.slice.widthInMbs() + d.mbX) + 2 * (row % 2) + block % 2;
}

}  // namespace

SvacVector SVACDEC_MedianMv(const SvacRefList& list, int parity, const SvacMotionCell& own, const SvacMotionCell& a,
                            const SvacMotionCell& b, const SvacMotionCell& c) {
  struct Wide {
    int x, y;
  };
  // In a field, references with an even index have the opposite parity.
  const auto offset = [parity](const SvacMotionCell& cell) { return cell.refIdx % 2 == 0 ? parity : 0; };
  const auto scaled = [&](const SvacMotionCell& cell) -> Wide {
    if (cell.refIdx < 0) return {0, 0};
    const uint32_t factor = list.refListDistScale[cell.refIdx] * own.refDistance;  // products with this wrap around
    const auto scale = [factor](int v, int shift) {
      return static_cast<int>((v + shift) * factor + 256 - (v < 0)) >> 9;
    };
    return {scale(cell.mv.x, 0), scale(cell.mv.y, offset(cell)) - offset(own)};
  };
  const auto distance = [](Wide p, Wide q) { return std::abs(p.x - q.x) + std::abs(p.y - q.y); };
  const Wide va = scaled(a), vb = scaled(b), vc = scaled(c);
  const int ab = distance(va, vb), bc = distance(vb, vc), ca = distance(vc, va);
  const int middle = std::clamp(ca, std::min(ab, bc), std::max(ab, bc));
  const Wide chosen = middle == ab ? vc : middle == bc ? va : vb;
  return {static_cast<int16_t>(chosen.x), static_cast<int16_t>(chosen.y)};
}

void SVACDEC_DecodeMvL1(SvacDecoder& d, SvacPartition part, int ref_idx) {
  SvacMotionGrid& grid = d.motionGrid[1];
  SvacMotionCell cell = SvacPredictMv(d, 1, part, ref_idx);
  const auto still = [](const SvacMotionCell& neighbour) {
    return neighbour.refIdx == SvacMotionCell::kUnavailable || (neighbour.refIdx == 0 && neighbour.mv.zero());
  };
  if (part.rule == SvacMvRule::kSkip && (still(grid[part.cell - 1]) || still(grid[part.cell - 4]))) cell.mv = {};
  if (part.rule < SvacMvRule::kSkip) {
    const int x = d.bits.Se();
    cell.mv.Add(x, d.bits.Se());
  }
  SvacSetPartition(grid, part, cell);
}

void SVACDEC_DeriveSymmetricMv(SvacDecoder& d, SvacPartition part, int ref_idx_l0, int ref_idx_l1) {
  const int distance = d.refList[1].refListDistance[ref_idx_l1];
  const int64_t factor = distance * d.refList[0].refListDistScale[ref_idx_l0];
  const auto mirrored = [factor](int v) { return static_cast<int16_t>(-((v * factor + 256) >> 9)); };
  const SvacVector forward = d.motionGrid[0][part.cell].mv;
  SvacSetPartition(
      d.motionGrid[1], part,
      {{mirrored(forward.x), mirrored(forward.y)}, static_cast<int16_t>(distance), static_cast<int8_t>(ref_idx_l1)});
}

void SVACDEC_DirectBlock8x8(SvacDecoder& d, int block) {
  const int colocated = ColocatedBlock(d, block), cell = kSvacBlockCell[block];
  if (d.mbTypeMap[colocated / 4] <= kSvacIntra8x8) {
    for (int list = 0; list < 2; ++list) SVACDEC_PredictDirectSpatial(d, cell, list);
  } else if (d.colocatedField == d.slice.fieldPicFlag) {
    SVACDEC_TemporalDirect(d, cell, d.mbMotion[colocated]);
  } else {
    SVACDEC_TemporalDirectField(d, cell, d.mbMotion[colocated]);
  }
}

void SVACDEC_DirectMb(SvacDecoder& d) {
  for (int block = 0; block < 4; ++block) SVACDEC_DirectBlock8x8(d, block);
}

}  // namespace tessel
