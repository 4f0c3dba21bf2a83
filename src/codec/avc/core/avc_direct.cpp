// Motion that is not coded: P_Skip and the two direct modes of B slices.
#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "codec/avc/core/avc_motion.h"

namespace tessel {
namespace {

// The neighbours of a whole macroblock in one list.
struct Neighbours {
  struct One {
    int ref = -1;
    AvcMv mv;
  };
  One a, b, c;  // left, above, above right or, when that is not available, above left
  bool only_left = false;

  Neighbours(const AvcDecContext& context, int list) {
    const uint32_t avail = context.avail;
    if (avail & AVC_LEFT) a = Of(context.mb[-1], list, 3, 1);
    if (avail & AVC_TOP) b = Of(*context.mb_above, list, 12, 2);
    if (avail & AVC_TOP_RIGHT) {
      c = Of(context.mb_above[1], list, 12, 2);
    } else if (avail & AVC_TOP_LEFT) {
      c = Of(context.mb_above[-1], list, 15, 3);
    }
    only_left = avail == AVC_LEFT;
  }

  // Clause 8.4.1.3.1.
  AvcMv Median(int ref) const {
    if (only_left) return a.mv;
    const int matches = (a.ref == ref) + (b.ref == ref) + (c.ref == ref);
    if (matches == 1) return a.ref == ref ? a.mv : b.ref == ref ? b.mv : c.mv;
    return {Median(a.mv.x, b.mv.x, c.mv.x), Median(a.mv.y, b.mv.y, c.mv.y)};
  }

 private:
  static One Of(const AvcMbRecord& mb, int list, int block, int block8x8) {
    return {mb.ref[list][block8x8], mb.edge.mv[list][block]};
  }
  static int16_t Median(int a, int b, int c) {
    return static_cast<int16_t>(std::max(std::min(std::max(a, b), c), std::min(a, b)));
  }
};

// One vector for the whole macroblock.
void StoreOne(AvcDecContext& c, int list, int ref, AvcMv mv) {
  AvcMbRecord& mb = *c.mb;
  for (AvcMv& each : mb.edge.mv[list]) each = mv;
  std::memset(mb.edge.ref_id[list], c.slice.ref_ids[list][ref + 1], 4);
  std::memset(mb.ref[list], ref, 4);
}

// The macroblock at the same place of the first picture in list 1.
const AvcColMb& Colocated(const AvcDecContext& c) {
  const AvcRefEntry& entry = c.slice.refs[1][0];
  if (entry.progress != nullptr) entry.progress->Await(static_cast<uint32_t>(c.mb_y) + 1);
  return entry.col[c.mb_y * c.mb_width + c.mb_x];
}

// The 4x4 block of the co-located macroblock that gives the motion of 4x4 block `block`.
int ColBlock(const AvcDecContext& c, const AvcColMb& col, int block) {
  if (col.mb_class == 0) return 0;
  if (!c.sps->direct_8x8_inference_flag) return block;
  return (block & 8 ? 12 : 0) + (block & 2 ? 3 : 0);  // the corner of its quadrant
}

// The coarsest class with which co-located motion can be followed.
int ColClass(const AvcDecContext& c, const AvcColMb& col) {
  return col.mb_class == 4 && c.sps->direct_8x8_inference_flag ? 3 : col.mb_class;
}

constexpr int Quadrant(int block) { return (block >> 3) * 2 + (block >> 1 & 1); }

int MinPositive(int a, int b) { return a >= 0 && b >= 0 ? std::min(a, b) : std::max(a, b); }

// Clause 8.4.1.2.2: one reference and vector for each list, zeroed where the co-located block does not move.
struct SpatialDirect {
  int ref[2];
  AvcMv mv[2];
  uint32_t may_zero = 0;  // bit list: the vector becomes zero in blocks whose co-located block does not move

  explicit SpatialDirect(const AvcDecContext& c) {
    for (int list = 0; list < 2; ++list) {
      const Neighbours near(c, list);
      ref[list] = MinPositive(MinPositive(near.a.ref, near.b.ref), near.c.ref);
      if (ref[list] >= 0) mv[list] = near.Median(ref[list]);
    }
    if (ref[0] < 0 && ref[1] < 0) {
      ref[0] = ref[1] = 0;
      return;
    }
    if (c.slice.refs[1][0].long_term) return;
    for (int list = 0; list < 2; ++list) {
      if (ref[list] == 0 && mv[list] != AvcMv{}) may_zero |= 1u << list;
    }
  }
  AvcMv Mv(int list, bool col_zero) const { return col_zero && (may_zero >> list & 1) ? AvcMv{} : mv[list]; }
};

bool ColZero(const AvcDecContext& c, const AvcColMb& col, int block) {
  if (col.ref[Quadrant(block)] & 0x80) return false;  // intra, or another index than 0
  const AvcMv mv = col.mv[ColBlock(c, col, block)];
  return std::abs(mv.x) <= 1 && std::abs(mv.y) <= 1;
}

// Clause 8.4.1.2.3.
struct TemporalDirect {
  int ref0 = 0;  // the reference of list 1 is always 0
  AvcMv mv[2];

  TemporalDirect(const AvcDecContext& c, const AvcColMb& col, int block) {
    const uint8_t id = col.ref[Quadrant(block)];
    if (id == kAvcColIntra) return;
    const AvcMv from = col.mv[ColBlock(c, col, block)];
    ref0 = c.slice.id_to_list0[id & 0x7F];
    const int scale = c.slice.dist_scale_factor[ref0];
    if (scale == kAvcNoScale) {
      mv[0] = from;
      return;
    }
    mv[0] = {static_cast<int16_t>((scale * from.x + 128) >> 8), static_cast<int16_t>((scale * from.y + 128) >> 8)};
    mv[1] = {static_cast<int16_t>(mv[0].x - from.x), static_cast<int16_t>(mv[0].y - from.y)};
  }
};

}  // namespace

void AVCDEC_PredictPSkip(AvcDecContext& c) {
  AvcMv mv;
  if ((c.avail & (AVC_LEFT | AVC_TOP)) == (AVC_LEFT | AVC_TOP)) {
    const Neighbours near(c, 0);
    const bool still = (near.a.ref == 0 && near.a.mv == AvcMv{}) || (near.b.ref == 0 && near.b.mv == AvcMv{});
    if (!still) mv = near.Median(0);
  }
  StoreOne(c, 0, 0, mv);
  if (c.picture_lists == 2) AvcStoreNoList(*c.mb, 1);
  c.mb->edge.partitions = 0;
}

int AVCDEC_PredictDirect(AvcDecContext& c) {
  AvcMbRecord& mb = *c.mb;
  int mb_class = 0;
  if (c.slice.direct_spatial_mv_pred_flag) {
    const SpatialDirect direct(c);
    for (int list = 0; list < 2; ++list) StoreOne(c, list, direct.ref[list], direct.mv[list]);
    if (direct.may_zero != 0) {
      const AvcColMb& col = Colocated(c);
      mb_class = ColClass(c, col);
      for (int block = 0; block < 16; ++block) {
        if (!ColZero(c, col, block)) continue;
        for (int list = 0; list < 2; ++list) mb.edge.mv[list][block] = direct.Mv(list, true);
      }
    }
  } else {
    const AvcColMb& col = Colocated(c);
    mb_class = ColClass(c, col);
    for (int block = 0; block < 16; ++block) {
      const TemporalDirect direct(c, col, block);
      const int quadrant = Quadrant(block);
      mb.edge.mv[0][block] = direct.mv[0];
      mb.edge.mv[1][block] = direct.mv[1];
      mb.ref[0][quadrant] = static_cast<int8_t>(direct.ref0);
      mb.edge.ref_id[0][quadrant] = c.slice.ref_ids[0][direct.ref0 + 1];
    }
    std::memset(mb.ref[1], 0, 4);
    std::memset(mb.edge.ref_id[1], c.slice.ref_ids[1][1], 4);
  }
  mb.edge.partitions = static_cast<uint8_t>(mb_class);
  return mb_class;
}

bool AVCDEC_PredictDirect8x8(AvcDecContext& c, uint32_t blocks) {
  const bool spatial = c.slice.direct_spatial_mv_pred_flag;
  const AvcColMb& col = Colocated(c);
  const auto store = [&c](int block, const int ref[2], const AvcMv mv[2]) {
    const int entry = kAvcCacheOrigin + kAvcCacheStep * (block >> 2) + (block & 3);
    for (int list = 0; list < 2; ++list) {
      c.cache.ref[list][entry] = static_cast<int8_t>(ref[list]);
      c.cache.mv[list][entry] = mv[list];
    }
  };
  if (spatial) {
    const SpatialDirect direct(c);
    for (int block = 0; block < 16; ++block) {
      if (!(blocks >> Quadrant(block) & 1)) continue;
      const bool zero = direct.may_zero != 0 && ColZero(c, col, block);
      const AvcMv mv[2] = {direct.Mv(0, zero), direct.Mv(1, zero)};
      store(block, direct.ref, mv);
    }
  } else {
    for (int block = 0; block < 16; ++block) {
      if (!(blocks >> Quadrant(block) & 1)) continue;
      const TemporalDirect direct(c, col, block);
      const int ref[2] = {direct.ref0, 0};
      store(block, ref, direct.mv);
    }
  }
  return ColClass(c, col) == 4;
}

}  // namespace tessel
