#include "codec/avc/core/avc_macroblock.h"

#include <cstring>

namespace tessel {
namespace {

constexpr int kOrigin = kAvcCacheOrigin;
constexpr int kStep = kAvcCacheStep;
constexpr uint32_t kAll = AVC_LEFT | AVC_TOP | AVC_TOP_LEFT;

// What the prediction modes of whole macroblocks and of luma blocks need.
constexpr uint8_t kMbModeNeeds[4] = {0, AVC_LEFT, AVC_TOP, kAll};
constexpr uint8_t kBlockModeNeeds[9] = {AVC_TOP, AVC_LEFT, 0, AVC_TOP, kAll, kAll, kAll, AVC_TOP, AVC_LEFT};

}  // namespace

void AVCDEC_LoadNnzNeighbours(AvcDecContext& c, uint8_t unavailable) {
  uint8_t* const nnz = c.cache.nnz;
  std::memset(nnz, 0, sizeof c.cache.nnz);
  uint8_t* const luma = nnz + kOrigin;
  if (c.avail & AVC_LEFT) {
    const AvcMbRecord& n = c.mb[-1];
    for (int row = 0; row < 4; ++row) luma[kStep * row - 1] = n.nnz_right[row];
    for (int plane = 0; plane < 2; ++plane) {
      for (int row = 0; row < 2; ++row) nnz[kAvcNnzChroma[plane] + kStep * row - 1] = n.nnz_chroma_right[plane][row];
    }
  } else {
    for (int row = 0; row < 4; ++row) luma[kStep * row - 1] = unavailable;
    for (const int chroma : kAvcNnzChroma) nnz[chroma - 1] = nnz[chroma + kStep - 1] = unavailable;
  }
  if (c.avail & AVC_TOP) {
    std::memcpy(luma - kStep, c.mb_above->nnz_bottom, 4);
    for (int plane = 0; plane < 2; ++plane) {
      std::memcpy(nnz + kAvcNnzChroma[plane] - kStep, c.mb_above->nnz_chroma_bottom[plane], 2);
    }
  } else {
    std::memset(luma - kStep, unavailable, 4);
    for (const int chroma : kAvcNnzChroma) std::memset(nnz + chroma - kStep, unavailable, 2);
  }
}

void AVCDEC_StoreNnz(AvcDecContext& c) {
  AvcMbRecord& mb = *c.mb;
  const uint8_t* const luma = c.cache.nnz + kOrigin;
  std::memcpy(mb.nnz_bottom, luma + 3 * kStep, 4);
  for (int row = 0; row < 4; ++row) mb.nnz_right[row] = luma[kStep * row + 3];
  for (int plane = 0; plane < 2; ++plane) {
    const uint8_t* const chroma = c.cache.nnz + kAvcNnzChroma[plane];
    std::memcpy(mb.nnz_chroma_bottom[plane], chroma + kStep, 2);
    mb.nnz_chroma_right[plane][0] = chroma[1];
    mb.nnz_chroma_right[plane][1] = chroma[kStep + 1];
  }
}

void AVCDEC_FindCodedBlocks(AvcDecContext& c) {
  AvcMbRecord& mb = *c.mb;
  uint32_t coded = 0;
  for (int row = 0; row < 4; ++row) {
    uint32_t counts;
    std::memcpy(&counts, c.cache.nnz + kOrigin + kStep * row, 4);
    const uint32_t nonzero = (counts + 0x7F7F7F7F) >> 7 & 0x01010101;
    coded |= (nonzero * 0x01020408 >> 24 & 15) << 4 * row;
  }
  if (mb.mb_type & kMbTransform8x8) {
    // A CAVLC block may be announced in coded_block_pattern and hold nothing.
    for (int i8 = 0; i8 < 4; ++i8) {
      const uint32_t blocks = 0x33u << (8 * (i8 >> 1) + 2 * (i8 & 1));
      if (coded & blocks) {
        coded |= blocks;
      } else {
        mb.cbp &= static_cast<uint16_t>(~(1u << i8));
      }
    }
  }
  mb.edge.coded = static_cast<uint16_t>(coded);
}

bool AVCDEC_CheckIntraModes(AvcDecContext& c) {
  uint32_t avail = c.avail;
  if (c.pps->constrained_intra_pred_flag && c.slice.type != kSliceI) {
    const auto hide = [&avail](uint32_t bit, const AvcMbRecord& mb) {
      if ((avail & bit) && !(mb.mb_type & kMbIntra)) avail &= ~bit;
    };
    hide(AVC_LEFT, c.mb[-1]);
    hide(AVC_TOP, *c.mb_above);
    hide(AVC_TOP_RIGHT, c.mb_above[1]);
    hide(AVC_TOP_LEFT, c.mb_above[-1]);
  }
  c.intra_avail = avail;
  if ((avail & kAll) == kAll) return true;

  const AvcMbRecord& mb = *c.mb;
  uint32_t needs = kMbModeNeeds[(mb.mb_type & kMbChromaMode) >> kMbChromaModeShift];
  if (mb.mb_type & kMbIntra16x16) {
    needs |= kMbModeNeeds[c.i16x16_mode];
  } else {
    // Only blocks at the left and upper side look outside; their corner sample belongs to the neighbour at that side.
    const int8_t* const modes = c.cache.ipred + kOrigin;
    needs |= kBlockModeNeeds[modes[0]];
    for (int i = 1; i < 4; ++i) {
      needs |= kBlockModeNeeds[modes[i]] & AVC_TOP;
      needs |= kBlockModeNeeds[modes[kStep * i]] & AVC_LEFT;
    }
  }
  return (needs & ~avail) == 0;
}

void AVCDEC_LoadIntraModeNeighbours(AvcDecContext& c) {
  int8_t* const modes = c.cache.ipred + kOrigin;
  // DC for a neighbour without such modes; -1 makes the prediction DC whatever the other neighbour says.
  const auto without = [&c](bool available, const AvcMbRecord& n) {
    return static_cast<int8_t>(available && (n.mb_type & kMbIntra || !c.pps->constrained_intra_pred_flag) ? 2 : -1);
  };
  const AvcMbRecord& left = c.mb[-1];
  const bool left_available = (c.avail & AVC_LEFT) != 0;
  const bool left_modes = left_available && (left.mb_type & kMbNxN);
  for (int row = 0; row < 4; ++row) {
    modes[kStep * row - 1] = left_modes ? left.ipred_right[row] : without(left_available, left);
  }
  const AvcMbRecord& above = *c.mb_above;
  const bool above_available = (c.avail & AVC_TOP) != 0;
  if (above_available && (above.mb_type & kMbNxN)) {
    std::memcpy(modes - kStep, above.ipred_bottom, 4);
  } else {
    std::memset(modes - kStep, without(above_available, above), 4);
  }
}

}  // namespace tessel
