#include "codec/avc/core/avc_direct.h"

#include <algorithm>

#include "codec/avc/core/avc_motion.h"
#include "codec/avc/core/avc_rows.h"

namespace tessel {
namespace {

// Direct motion is derived for units of kSize x kSize 4x4 blocks. kSize is 2 with direct_8x8_inference_flag, otherwise
// 1.
template <int kSize>
struct Units {
  static constexpr int kAcross = 4 / kSize;
  static constexpr int kCount = kAcross * kAcross;
  static constexpr int X(int unit) { return unit % kAcross * kSize; }
  static constexpr int Y(int unit) { return unit / kAcross * kSize; }
  static constexpr int Block8x8(int unit) { return (Y(unit) & 2) + X(unit) / 2; }
  // Returns the 4x4 block whose vector is used for the whole unit. In an 8x8 unit, it is the one in the corner of the
  // macroblock.
  static constexpr int Block(int unit) { return kSize == 1 ? unit : 4 * (Y(unit) * 3 / 2) + X(unit) * 3 / 2; }
};

int AVCDEC_ColocatedMbIndex(const AvcDecContext& c) { return c.mb_y * c.mb_width + c.mb_x; }

// The motion of the macroblock at the same position in the first picture of list 1.
template <int kSize>
struct Colocated {
  AvcColRef ref;
  const AvcMv* mv;  // indexed by unit

  explicit Colocated(AvcDecContext& c) {
    AvcRefEntry& entry = c.slice.refs[1][0];
    AVCDEC_AwaitRowProgress(entry, 16 * c.mb_y);
    ref = entry.planes.col_ref[AVCDEC_ColocatedMbIndex(c)];
    mv = entry.planes.col_mv + Units<kSize>::kCount * AVCDEC_ColocatedMbIndex(c);
  }
  uint8_t Id(int unit) const { return ref.id[Units<kSize>::Block8x8(unit)]; }
};

// Returns a partitioning in which all units of a partition have the same key.
template <int kSize, class Key>
AvcPartitions Division(Key key) {
  if constexpr (kSize == 1) {
    for (int unit = 1; unit < Units<kSize>::kCount; ++unit) {
      if (key(unit) != key(0)) return kAvcBelow8x8;
    }
    return kAvcOne16x16;
  } else {
    const bool rows_differ = (key(0) ^ key(2)) | (key(1) ^ key(3));
    const bool columns_differ = (key(0) ^ key(1)) | (key(2) ^ key(3));
    return static_cast<AvcPartitions>(rows_differ * kAvcTwo16x8 | columns_differ * kAvcTwo8x16);
  }
}

// Spatial direct prediction (clause 8.4.1.2.2). Each list has one reference and one vector. The vector may be replaced
// by zero in units whose co-located block hardly moves.
template <int kSize>
AvcPartitions AVCDEC_DirectSpatial(AvcDecContext& c) {
  AvcMotion motion[2];
  for (int list = 0; list < 2; ++list) {
    const AvcMotionNeighbours n = AVCDEC_LoadMotionNeighbours(c, list, 0, 0, 4);
    // This is the standard's MinPositive, since negative indices become the largest unsigned numbers.
    const int ref = static_cast<int>(std::min({uint32_t(n.a.ref), uint32_t(n.b.ref), uint32_t(n.c.ref)}));
    // If no neighbour has a reference, all vectors are zero, and so is the predicted one.
    motion[list] = {std::max<int>(ref, kAvcNoRef), AvcPredictMv(n, ref)};
  }
  if ((motion[0].ref & motion[1].ref) < 0) motion[0].ref = motion[1].ref = 0;
  for (int list = 0; list < 2; ++list) AVCDEC_StoreMbMotion(c, list, motion[list]);

  const auto may_be_zeroed = [&](int list) { return (motion[list].ref == 0) & (AvcMvWord(motion[list].mv) != 0); };
  if (!(may_be_zeroed(0) | may_be_zeroed(1)) || c.slice.refs[1][0].long_term) return kAvcOne16x16;
  const Colocated<kSize> col(c);
  uint32_t col_zero = 0;
  for (int unit = 0; unit < Units<kSize>::kCount; ++unit) {
    const AvcMv mv = col.mv[unit];
    const bool within_one = std::max(uint32_t(mv.x + 1), uint32_t(mv.y + 1)) <= 2;
    col_zero |= (within_one & (col.Id(unit) < AvcColRef::kNotIndex0)) << unit;
  }
  if (col_zero == 0) return kAvcOne16x16;
  for (int list = 0; list < 2; ++list) {
    if (!may_be_zeroed(list)) continue;
    for (int unit = 0; unit < Units<kSize>::kCount; ++unit) {
      const auto mv = std::bit_cast<AvcMv>(AvcMvWord(motion[list].mv) & ((col_zero >> unit & 1) - 1));
      AvcFillBlocks<kSize, kSize>(c.mb->edge.mv[list], Units<kSize>::X(unit), Units<kSize>::Y(unit), mv);
    }
  }
  return Division<kSize>([col_zero](int unit) { return col_zero >> unit & 1; });
}

// Temporal direct prediction (clause 8.4.1.2.3). The vectors of both lists are derived from that of the co-located
// block, in proportion to the distances between the pictures.
template <int kSize>
AvcPartitions AVCDEC_DirectTemporal(AvcDecContext& c) {
  const Colocated<kSize> col(c);
  for (int unit = 0; unit < Units<kSize>::kCount; ++unit) {
    const int x = Units<kSize>::X(unit), y = Units<kSize>::Y(unit);
    const uint8_t id = col.Id(unit);
    const int ref = id == AvcColRef::kIntra ? 0 : c.slice.col_to_list0[id & ~AvcColRef::kNotIndex0];
    const int scale = c.slice.dist_scale_factor[ref];
    const AvcMv whole = col.mv[unit];
    const AvcMv mv0 = {static_cast<int16_t>((scale * whole.x + 128) >> 8),
                       static_cast<int16_t>((scale * whole.y + 128) >> 8)};
    const AvcMv mv1 = {static_cast<int16_t>(mv0.x - whole.x), static_cast<int16_t>(mv0.y - whole.y)};
    AvcStoreRef<2, 2>(c, 0, x & 2, y & 2, ref);
    AvcFillBlocks<kSize, kSize>(c.mb->edge.mv[0], x, y, mv0);
    AvcFillBlocks<kSize, kSize>(c.mb->edge.mv[1], x, y, mv1);
  }
  AvcStoreRef<4, 4>(c, 1, 0, 0, 0);
  return Division<kSize>([&col](int unit) { return uint64_t{col.Id(unit)} << 32 | AvcMvWord(col.mv[unit]); });
}

template <int kSize>
AvcPartitions Direct(AvcDecContext& c) {
  return c.slice.direct_spatial_mv_pred_flag ? AVCDEC_DirectSpatial<kSize>(c) : AVCDEC_DirectTemporal<kSize>(c);
}

template <int kSize, int kLists>
void StoreMotion(std::span<const AvcMbRecord> records, AvcColRef* col_ref, AvcMv* col_mv) {
  for (const AvcMbRecord& mb : records) {
    const auto list = [&mb](int block8x8) { return kLists == 2 && mb.ref[0][block8x8] < 0; };
    AvcColRef ref;
    // The ref_id of an intra macroblock is kAvcNoRef, which becomes AvcColRef::kIntra here.
    for (int i = 0; i < 4; ++i) {
      ref.id[i] =
          static_cast<uint8_t>(mb.edge.ref_id[list(i)][i] | (mb.ref[list(i)][i] != 0 ? AvcColRef::kNotIndex0 : 0));
    }
    *col_ref++ = ref;
    for (int unit = 0; unit < Units<kSize>::kCount; ++unit) {
      *col_mv++ = mb.edge.mv[list(Units<kSize>::Block8x8(unit))][Units<kSize>::Block(unit)];
    }
  }
}

template <int kSize>
void StoreColocated(const AvcDecContext& c, std::span<const AvcMbRecord> records, int first_mb) {
  AvcColRef* const col_ref = c.planes.col_ref + first_mb;
  AvcMv* const col_mv = c.planes.col_mv + Units<kSize>::kCount * first_mb;
  (c.slice.slice_type == kSliceB ? StoreMotion<kSize, 2> : StoreMotion<kSize, 1>)(records, col_ref, col_mv);
}

}  // namespace

void AVCDEC_PredictDirect(AvcDecContext& c) {
  c.mb->edge.partitions = c.slice.active_sps->direct_8x8_inference_flag ? Direct<2>(c) : Direct<1>(c);
}

void AVCDEC_StoreColocated(const AvcDecContext& c, std::span<const AvcMbRecord> records, int first_x) {
  const int first_mb = c.mb_y * c.mb_width + first_x;
  (c.slice.active_sps->direct_8x8_inference_flag ? StoreColocated<2> : StoreColocated<1>)(c, records, first_mb);
}

}  // namespace tessel
