#include "codec/avc/core/avc_motion.h"

#include <cstring>

namespace tessel {
namespace {

constexpr int kOrigin = kAvcCacheOrigin;
constexpr int kStep = kAvcCacheStep;

}  // namespace

void AVCDEC_LoadMotionNeighbours(AvcDecContext& c) {
  for (int list = 0; list < c.slice.list_count; ++list) {
    AvcMv* const mv = c.cache.mv[list] + kOrigin;
    int8_t* const ref = c.cache.ref[list] + kOrigin;
    if (c.avail & AVC_LEFT) {
      const AvcMbRecord& n = c.mb[-1];
      for (int row = 0; row < 4; ++row) mv[kStep * row - 1] = n.edge.mv[list][4 * row + 3];
      ref[-1] = ref[kStep - 1] = n.ref[list][1];
      ref[2 * kStep - 1] = ref[3 * kStep - 1] = n.ref[list][3];
    } else {
      for (int row = 0; row < 4; ++row) mv[kStep * row - 1] = AvcMv{}, ref[kStep * row - 1] = -1;
    }
    if (c.avail & AVC_TOP) {
      const AvcMbRecord& n = *c.mb_above;
      std::memcpy(mv - kStep, n.edge.mv[list] + 12, 4 * sizeof(AvcMv));
      ref[-kStep] = ref[1 - kStep] = n.ref[list][2];
      ref[2 - kStep] = ref[3 - kStep] = n.ref[list][3];
    } else {
      std::memset(static_cast<void*>(mv - kStep), 0, 4 * sizeof(AvcMv));
      std::memset(ref - kStep, -1, 4);
    }
    if (c.avail & AVC_TOP_RIGHT) {
      mv[4 - kStep] = c.mb_above[1].edge.mv[list][12];
      ref[4 - kStep] = c.mb_above[1].ref[list][2];
    } else {
      mv[4 - kStep] = AvcMv{};
      ref[4 - kStep] = -1;
    }
    if (c.avail & AVC_TOP_LEFT) {
      mv[-1 - kStep] = c.mb_above[-1].edge.mv[list][15];
      ref[-1 - kStep] = c.mb_above[-1].ref[list][3];
    } else {
      mv[-1 - kStep] = AvcMv{};
      ref[-1 - kStep] = -1;
    }
  }
}

void AVCDEC_StoreMbMotion(AvcDecContext& c) {
  AvcMbRecord& mb = *c.mb;
  for (int list = 0; list < c.slice.list_count; ++list) {
    const AvcMv* const mv = c.cache.mv[list] + kOrigin;
    for (int row = 0; row < 4; ++row) std::memcpy(mb.edge.mv[list] + 4 * row, mv + kStep * row, 4 * sizeof(AvcMv));
    const int8_t* const ref = c.cache.ref[list] + kOrigin;
    for (int i = 0; i < 4; ++i) {
      mb.ref[list][i] = ref[2 * kStep * (i >> 1) + 2 * (i & 1)];
      mb.edge.ref_id[list][i] = c.slice.ref_ids[list][mb.ref[list][i] + 1];
    }
  }
  if (c.slice.list_count < c.picture_lists) AvcStoreNoList(mb, 1);
  mb.edge.partitions = mb.mb_type & kMbClass;
}

void AVCDEC_StoreNoMotion(AvcDecContext& c) {
  AvcStoreNoList(*c.mb, 0);
  if (c.picture_lists == 2) AvcStoreNoList(*c.mb, 1);
}

void AVCDEC_LoadMvdNeighbours(AvcDecContext& c) {
  for (int list = 0; list < c.slice.list_count; ++list) {
    auto* const mvd = c.cache.mvd[list] + kOrigin;
    if (c.avail & AVC_TOP) {
      std::memcpy(mvd - kStep, c.mb_above->mvd_bottom[list], 8);
    } else {
      std::memset(mvd - kStep, 0, 8);
    }
    for (int row = 0; row < 4; ++row) {
      if (c.avail & AVC_LEFT) {
        std::memcpy(mvd + kStep * row - 1, c.mb[-1].mvd_right[list][row], 2);
      } else {
        std::memset(mvd + kStep * row - 1, 0, 2);
      }
      std::memset(mvd + kStep * row, 0, 8);  // partitions without a difference in this list
    }
  }
  if (c.slice.type != kSliceB) return;
  uint8_t* const direct = c.cache.direct + kOrigin;
  const uint32_t above = c.avail & AVC_TOP ? c.mb_above->direct : 0;
  const uint32_t left = c.avail & AVC_LEFT ? c.mb[-1].direct : 0;
  for (int i = 0; i < 4; ++i) {
    direct[i - kStep] = above >> (2 + i / 2) & 1;
    direct[kStep * i - 1] = left >> (1 + (i & 2)) & 1;
    std::memset(direct + kStep * i, 0, 4);
  }
}

void AVCDEC_StoreMvd(AvcDecContext& c) {
  for (int list = 0; list < c.slice.list_count; ++list) {
    const auto* const mvd = c.cache.mvd[list] + kOrigin;
    std::memcpy(c.mb->mvd_bottom[list], mvd + 3 * kStep, 8);
    for (int row = 0; row < 4; ++row) std::memcpy(c.mb->mvd_right[list][row], mvd + kStep * row + 3, 2);
  }
}

}  // namespace tessel
