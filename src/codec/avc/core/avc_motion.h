// Motion of inter macroblocks: neighbours, prediction, and the walk over partitions and sub-macroblocks
// (clauses 7.3.5.1, 7.3.5.2, 8.4.1), written once for both entropy coders. The element source is described in
// avc_macroblock.h.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "codec/avc/core/avc_types.h"

namespace tessel {

// P_Skip (clause 8.4.1.1), straight into the record.
void AVCDEC_PredictPSkip(AvcDecContext& c);
// Direct prediction (clause 8.4.1.2) of a whole macroblock, into the record; returns the partition class that describes
// the result. May wait for the co-located picture.
int AVCDEC_PredictDirect(AvcDecContext& c);
// The same for those 8x8 blocks whose bit is set, into the cache. Returns whether a block got motion in 4x4 units.
bool AVCDEC_PredictDirect8x8(AvcDecContext& c, uint32_t blocks);

void AVCDEC_LoadMotionNeighbours(AvcDecContext& c);
void AVCDEC_LoadMvdNeighbours(AvcDecContext& c);  // CABAC only
// The cache into the record.
void AVCDEC_StoreMbMotion(AvcDecContext& c);
void AVCDEC_StoreNoMotion(AvcDecContext& c);  // intra macroblocks of P and B slices
void AVCDEC_StoreMvd(AvcDecContext& c);       // CABAC only

// What a record holds for a list that the macroblock does not use.
inline void AvcStoreNoList(AvcMbRecord& mb, int list) {
  for (AvcMv& mv : mb.edge.mv[list]) mv = AvcMv{};
  std::memset(mb.edge.ref_id[list], -1, 4);
  std::memset(mb.ref[list], -1, 4);
}

// A value for every 4x4 block of a partition.
template <class T>
inline void AvcFillBlocks(T* at, int width, int height, T value) {
  for (int row = 0; row < height; ++row) {
    for (int column = 0; column < width; ++column) at[kAvcCacheStep * row + column] = value;
  }
}

template <class Source>
class AvcMotionReader {
 public:
  AvcMotionReader(AvcDecContext& context, Source& source) : c_(context), source_(source) {}

  // mb_type: class and list bits. Fills the caches; false for a reference index that the slice does not have.
  bool Read(uint32_t mb_type) {
    switch (mb_type & kMbClass) {
      case 0:
        return Read16x16(mb_type);
      case 1:
        return ReadHalves<4, 2>(mb_type);
      default:
        return ReadHalves<2, 4>(mb_type);
    }
  }

  // Four sub-macroblocks. `ref0`: P_8x8ref0, all reference indices are 0. Returns the partition class, 3 or 4, or -1.
  int Read8x8(bool ref0) {
    static constexpr uint16_t kTypesP[4] = {0x1000, 0x1001, 0x1002, 0x1003};
    static constexpr uint16_t kTypesB[13] = {0x0800, 0x1000, 0x4000, 0x5000, 0x1001, 0x1002, 0x4001,
                                             0x4002, 0x5001, 0x5002, 0x1003, 0x4003, 0x5003};
    const bool b_slice = c_.slice.type == kSliceB;
    uint16_t types[4];
    uint32_t direct = 0;
    for (int i = 0; i < 4; ++i) {
      const uint32_t type = static_cast<uint32_t>(source_.ReadSubMbType());
      if (type >= (b_slice ? 13u : 4u)) return -1;
      types[i] = b_slice ? kTypesB[type] : kTypesP[type];
      if (types[i] & kMbDirect) direct |= 1u << i;
    }
    bool small = false;
    c_.mb->direct = static_cast<uint8_t>(direct);
    if (direct != 0) small = AVCDEC_PredictDirect8x8(c_, direct);
    if constexpr (Source::kCabac) {
      if (b_slice) {
        for (int i = 0; i < 4; ++i) AvcFillBlocks<uint8_t>(c_.cache.direct + kOrigins[i], 2, 2, direct >> i & 1);
      }
    }

    for (int list = 0; list < c_.slice.list_count; ++list) {
      for (int i = 0; i < 4; ++i) {
        if (types[i] & kMbDirect) continue;
        int ref = -1;
        if (types[i] & kMbP0L0 << 2 * list) {
          ref = ref0 ? 0 : ReadRef(list, kOrigins[i]);
          if (ref < 0) return -1;
        }
        AvcFillBlocks<int8_t>(c_.cache.ref[list] + kOrigins[i], 2, 2, static_cast<int8_t>(ref));
      }
    }

    const uint32_t m = c_.avail;
    const uint32_t above = m & AVC_TOP;
    const uint32_t avail[4] = {(m & (AVC_LEFT | AVC_TOP | AVC_TOP_LEFT)) | (above ? AVC_TOP_RIGHT : 0u),
                               AVC_LEFT | (m & (AVC_TOP | AVC_TOP_RIGHT)) | (above ? AVC_TOP_LEFT : 0u),
                               m & AVC_LEFT ? 15u : AVC_TOP | AVC_TOP_RIGHT, AVC_LEFT | AVC_TOP | AVC_TOP_LEFT};
    for (int list = 0; list < c_.slice.list_count; ++list) {
      for (int i = 0; i < 4; ++i) {
        if (types[i] & kMbDirect) continue;
        if (types[i] & kMbP0L0 << 2 * list) {
          ReadSubMotion(list, kOrigins[i], types[i] & 3, avail[i]);
        } else {
          FillMv(list, kOrigins[i], 2, 2, AvcMv{});
        }
      }
    }
    for (const uint16_t type : types) small |= (type & 3) != 0;
    return small ? 4 : 3;
  }

 private:
  static constexpr int kOrigins[4] = {kAvcCacheOrigin, kAvcCacheOrigin + 2, kAvcCacheOrigin + 2 * kAvcCacheStep,
                                      kAvcCacheOrigin + 2 * kAvcCacheStep + 2};

  static bool Uses(uint32_t mb_type, int list, int partition) { return mb_type & kMbP0L0 << (2 * list + partition); }

  // -1 when the slice has no such reference.
  int ReadRef(int list, int entry) {
    const int count = c_.slice.ref_count[list];
    const int ref = count > 1 ? source_.ReadRefIndex(list, entry, count) : 0;
    return static_cast<uint32_t>(ref) < static_cast<uint32_t>(count) ? ref : -1;
  }

  void FillMv(int list, int entry, int width, int height, AvcMv mv) {
    AvcFillBlocks(c_.cache.mv[list] + entry, width, height, mv);
  }

  // The difference on top of the prediction, with the wrap-around of 16 bits.
  void ReadMv(int list, int entry, int width, int height, AvcMv mv) {
    const AvcMv mvd = source_.ReadMvd(list, entry);
    mv.x = static_cast<int16_t>(mv.x + mvd.x);
    mv.y = static_cast<int16_t>(mv.y + mvd.y);
    FillMv(list, entry, width, height, mv);
    if constexpr (Source::kCabac) {
      const uint8_t x = static_cast<uint8_t>(std::min(std::abs(int{mvd.x}), 127));
      const uint8_t y = static_cast<uint8_t>(std::min(std::abs(int{mvd.y}), 127));
      for (int row = 0; row < height; ++row) {
        for (int column = 0; column < width; ++column) {
          uint8_t* const at = c_.cache.mvd[list][entry + kAvcCacheStep * row + column];
          at[0] = x;
          at[1] = y;
        }
      }
    }
  }

  AvcMv Predict(int list, int entry, uint32_t avail, int width) const {
    return AvcPredictMv(c_.cache.ref[list] + entry, c_.cache.mv[list] + entry, avail, width);
  }

  bool Read16x16(uint32_t mb_type) {
    for (int list = 0; list < c_.slice.list_count; ++list) {
      const int ref = Uses(mb_type, list, 0) ? ReadRef(list, kAvcCacheOrigin) : -1;
      if (ref < 0 && Uses(mb_type, list, 0)) return false;
      AvcFillBlocks<int8_t>(c_.cache.ref[list] + kAvcCacheOrigin, 4, 4, static_cast<int8_t>(ref));
    }
    for (int list = 0; list < c_.slice.list_count; ++list) {
      if (Uses(mb_type, list, 0)) {
        ReadMv(list, kAvcCacheOrigin, 4, 4, Predict(list, kAvcCacheOrigin, c_.avail, 4));
      } else {
        FillMv(list, kAvcCacheOrigin, 4, 4, AvcMv{});
      }
    }
    return true;
  }

  // Two 16x8 or two 8x16 partitions.
  template <int kWidth, int kHeight>
  bool ReadHalves(uint32_t mb_type) {
    constexpr int kSecond = kAvcCacheOrigin + (kWidth == 4 ? 2 * kAvcCacheStep : 2);
    for (int list = 0; list < c_.slice.list_count; ++list) {
      for (int i = 0; i < 2; ++i) {
        const int entry = i == 0 ? kAvcCacheOrigin : kSecond;
        const int ref = Uses(mb_type, list, i) ? ReadRef(list, entry) : -1;
        if (ref < 0 && Uses(mb_type, list, i)) return false;
        AvcFillBlocks<int8_t>(c_.cache.ref[list] + entry, kWidth, kHeight, static_cast<int8_t>(ref));
      }
    }
    for (int list = 0; list < c_.slice.list_count; ++list) {
      for (int i = 0; i < 2; ++i) {
        const int entry = i == 0 ? kAvcCacheOrigin : kSecond;
        if (Uses(mb_type, list, i)) {
          ReadMv(list, entry, kWidth, kHeight, kWidth == 4 ? Predict16x8(list, i) : Predict8x16(list, i));
        } else {
          FillMv(list, entry, kWidth, kHeight, AvcMv{});
        }
      }
    }
    return true;
  }

  // The neighbour that lies in the partition's direction goes before the median (clause 8.4.1.3).
  AvcMv Predict16x8(int list, int i) const {
    const int entry = kAvcCacheOrigin + 2 * kAvcCacheStep * i;
    const int near = i == 0 ? entry - kAvcCacheStep : entry - 1;
    if (c_.cache.ref[list][near] == c_.cache.ref[list][entry]) return c_.cache.mv[list][near];
    if (i == 0) return Predict(list, entry, c_.avail, 4);
    return Predict(list, entry, c_.avail & AVC_LEFT ? AVC_LEFT | AVC_TOP | AVC_TOP_LEFT : uint32_t{AVC_TOP}, 4);
  }
  AvcMv Predict8x16(int list, int i) const {
    const int entry = kAvcCacheOrigin + 2 * i;
    const uint32_t m = c_.avail;
    const bool above = (m & AVC_TOP) != 0;
    int near = entry - 1;
    if (i == 1) near = m & AVC_TOP_RIGHT ? entry + 2 - kAvcCacheStep : entry - 1 - kAvcCacheStep;
    if (c_.cache.ref[list][near] == c_.cache.ref[list][entry]) return c_.cache.mv[list][near];
    if (i == 0) {
      return Predict(list, entry, (m & (AVC_LEFT | AVC_TOP | AVC_TOP_LEFT)) | (above ? AVC_TOP_RIGHT : 0u), 2);
    }
    return Predict(list, entry, AVC_LEFT | (m & (AVC_TOP | AVC_TOP_RIGHT)) | (above ? AVC_TOP_LEFT : 0u), 2);
  }

  // `avail` is that of the 8x8 block; the sub-partitions' follow from it and the decoding order.
  void ReadSubMotion(int list, int entry, int shape, uint32_t avail) {
    const uint32_t above = avail & AVC_TOP;
    const uint32_t left_half = (avail & (AVC_LEFT | AVC_TOP | AVC_TOP_LEFT)) | (above ? AVC_TOP_RIGHT : 0u);
    const uint32_t right_half = AVC_LEFT | (avail & (AVC_TOP | AVC_TOP_RIGHT)) | (above ? AVC_TOP_LEFT : 0u);
    const int below = entry + kAvcCacheStep;
    switch (shape) {
      case 0:
        ReadMv(list, entry, 2, 2, Predict(list, entry, avail, 2));
        break;
      case 1:
        ReadMv(list, entry, 2, 1, Predict(list, entry, avail, 2));
        ReadMv(list, below, 2, 1,
               Predict(list, below, avail & AVC_LEFT ? AVC_LEFT | AVC_TOP | AVC_TOP_LEFT : uint32_t{AVC_TOP}, 2));
        break;
      case 2:
        ReadMv(list, entry, 1, 2, Predict(list, entry, left_half, 1));
        ReadMv(list, entry + 1, 1, 2, Predict(list, entry + 1, right_half, 1));
        break;
      default:
        ReadMv(list, entry, 1, 1, Predict(list, entry, left_half, 1));
        ReadMv(list, entry + 1, 1, 1, Predict(list, entry + 1, right_half, 1));
        ReadMv(list, below, 1, 1, Predict(list, below, avail & AVC_LEFT ? 15u : AVC_TOP | AVC_TOP_RIGHT, 1));
        ReadMv(list, below + 1, 1, 1, Predict(list, below + 1, AVC_LEFT | AVC_TOP | AVC_TOP_LEFT, 1));
        break;
    }
  }

  AvcDecContext& c_;
  Source& source_;
};

}  // namespace tessel
