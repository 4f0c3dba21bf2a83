#include "codec/avc/core/avc_macroblock.h"

#include <cstring>

namespace tessel {
namespace {

constexpr uint8_t kBoth = AVC_LEFT | AVC_TOP;
// The neighbours that each prediction mode needs, for whole macroblocks and for luma blocks.
constexpr uint8_t kMbModeNeeds[4] = {0, AVC_LEFT, AVC_TOP, kBoth};
constexpr uint8_t kBlockModeNeeds[9] = {AVC_TOP, AVC_LEFT, 0, AVC_TOP, kBoth, kBoth, kBoth, AVC_TOP, AVC_LEFT};

// Whether intra prediction may use this neighbour.
bool UsableForIntra(const AvcDecContext& c, AvcNear near) {
  const uint32_t mb_type = c.near[near]->mb_type;
  return c.slice.active_pps->constrained_intra_pred_flag ? (mb_type & kMbIntra) != 0 : !(mb_type & kMbUnavailable);
}

}  // namespace

bool AVCDEC_CheckIntraModes(AvcDecContext& c) {
  c.intra_avail = UsableForIntra(c, kNearLeft) * AVC_LEFT | UsableForIntra(c, kNearTop) * AVC_TOP |
                  UsableForIntra(c, kNearTopRight) * AVC_TOP_RIGHT | UsableForIntra(c, kNearTopLeft) * AVC_TOP_LEFT;
  if ((c.intra_avail & kBoth) == kBoth) return true;

  const AvcMbRecord& mb = *c.mb;
  uint32_t needs = kMbModeNeeds[(mb.mb_type & kMbChromaMode) >> kMbChromaModeShift];
  if (mb.mb_type & kMbIntra16x16) {
    needs |= kMbModeNeeds[c.i16x16_mode];
  } else {
    for (int i = 0; i < 4; ++i) {  // only blocks at the upper and left edges use samples of other macroblocks
      needs |= (kBlockModeNeeds[mb.ipred[i]] & AVC_TOP) | (kBlockModeNeeds[mb.ipred[4 * i]] & AVC_LEFT);
    }
  }
  return (needs & ~c.intra_avail) == 0;
}

void AVCDEC_LoadIntraModeNeighbours(const AvcDecContext& c, int8_t (&ipred_cache)[kAvcGridSize]) {
  // A neighbour that is not I_NxN is treated as DC. A neighbour that must not be used gets -1, which makes DC the
  // predicted mode (clause 8.3.1.1).
  static constexpr int8_t kDc[16] = {2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2};
  static constexpr int8_t kNone[16] = {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1};
  const auto modes = [&c](AvcNear near) {
    const int8_t* const without = UsableForIntra(c, near) ? kDc : kNone;
    return c.near[near]->mb_type & kMbNxN ? c.near[near]->ipred : without;
  };
  const int8_t* const left = modes(kNearLeft);
  for (int row = 0; row < 4; ++row) ipred_cache[AvcLumaPlace(-1, row)] = left[4 * row + 3];
  std::memcpy(ipred_cache + AvcLumaPlace(0, -1), modes(kNearTop) + 4 * 3, 4);
}

void AVCDEC_FindCodedBlocks(AvcMbRecord& mb) {
  uint32_t coded = 0;
  for (int row = 0; row < 4; ++row) coded |= (mb.coded >> AvcLumaPlace(0, row) & 0xF) << 4 * row;
  // With the 8x8 transform, CAVLC codes a block in four parts. If any of them has coefficients, the whole block does.
  constexpr uint32_t kFirstOf8x8 = 0x0505, kWhole8x8 = 0x33;
  const uint32_t any = (coded | coded >> 1 | coded >> 4 | coded >> 5) & kFirstOf8x8;
  mb.edge.coded = static_cast<uint16_t>(mb.mb_type & kMbTransform8x8 ? any * kWhole8x8 : coded);
}

}  // namespace tessel
