// The macroblock layer (clauses 7.3.5, 7.3.5.1 to 7.3.5.3), written once for both entropy coders. It walks the syntax
// and keeps the macroblock record; the syntax elements come from an element source, which only knows how they are
// coded.
//
// An element source is made for each slice and needs these members:
//
//   static constexpr bool kCabac;            the caches marked "CABAC only" are kept when it is true
//   explicit Source(AvcDecContext& context); context.bits stands at the first bit of the slice data
//   bool Start();                            false: the slice data cannot start like this
//   bool ReadSkip();                         P and B slices, first of all: whether the macroblock is skipped
//   int ReadMbType();                        mb_type by its number for the slice type (P: intra from 5, B: from 23)
//   const uint8_t* ReadPcm();                the 384 samples of I_PCM; null when they are not all there
//   bool ReadTransform8x8Flag();
//   int ReadIntraMode(int predicted);        prev_intra4x4_pred_mode_flag, rem_intra4x4_pred_mode: the mode
//   int ReadChromaMode();                    intra_chroma_pred_mode
//   int ReadSubMbType();                     by its number for the slice type
//   int ReadRefIndex(int list, int entry, int count);   only asked for when count, the active references, is above 1
//   AvcMv ReadMvd(int list, int entry);      the difference; with CABAC the layer keeps its magnitude in cache.mvd
//   int ReadCbp(bool intra_nxn);             coded_block_pattern as in AvcCbp, without the DC flags
//   int ReadQpDelta();                       mb_qp_delta; context.last_qp_delta still holds the one before
//   template <AvcBlockKind kind> int ReadBlock(int entry, int16_t* levels);
//                                            one residual block: its levels into `levels` (all zero before) at the
//                                            places that kAvcScan gives; the number of them, or -1 when it is damaged
//   bool EndOfSlice();                       after each macroblock
//   bool Overrun() const;                    whether more was read than the slice holds
//
// `entry` is the place of the block (of its top-left 4x4 block) in context.cache; the neighbours are entry - 1 and
// entry - 8. For kLumaDc it is block 0's, for kChromaDc it is 0 for Cb and 1 for Cr. Numbers out of range are refused
// by the layer, so a source may return whatever was coded.
#pragma once

#include "codec/avc/core/avc_motion.h"
#include "codec/avc/core/avc_scan.h"
#include "codec/avc/core/avc_types.h"
#include "codec/avc/core/avc_watermark.h"

namespace tessel {

// In the order of ctxBlockCat.
enum AvcBlockKind {
  kLumaDc,    // Intra 16x16: 16 levels
  kLumaAc,    // Intra 16x16: 15, from scan position 1
  kLuma4x4,   // 16
  kChromaDc,  // 4, level i at 16 * i
  kChromaAc,  // 15, from scan position 1
  kLuma8x8,   // 64; the source writes the four entries of cache.nnz itself
};

void AVCDEC_LoadNnzNeighbours(AvcDecContext& c, uint8_t unavailable);
void AVCDEC_StoreNnz(AvcDecContext& c);
// Sets c.intra_avail. False when a prediction mode of the macroblock needs samples that it may not use.
bool AVCDEC_CheckIntraModes(AvcDecContext& c);
void AVCDEC_LoadIntraModeNeighbours(AvcDecContext& c);
// Inter macroblocks: which luma blocks have coefficients, for deblocking.
void AVCDEC_FindCodedBlocks(AvcDecContext& c);

template <class Source>
class AvcMacroblockLayer {
 public:
  AvcMacroblockLayer(AvcDecContext& context, Source& source) : c_(context), source_(source), motion_(context, source) {}

  // Reads one macroblock into context.mb and context.coef. False: damaged.
  bool Read() {
    AvcMbRecord& mb = *c_.mb;
    mb.cbp = 0;
    mb.direct = 0;
    mb.edge.coded = 0;
    if (c_.slice.type != kSliceI && source_.ReadSkip()) {
      ReadSkipped();
      return true;
    }

    uint32_t type = static_cast<uint32_t>(source_.ReadMbType());
    const uint32_t inter_types = c_.slice.type == kSliceI ? 0 : c_.slice.type == kSliceP ? 5 : 23;
    const bool intra = type >= inter_types;
    c_.transform8x8_allowed = c_.pps->transform_8x8_mode_flag;
    if (intra) {
      type -= inter_types;
      if (type > 25) return false;
      if (type == 25) return ReadPcm();
      if (!ReadIntra(type)) return false;
    } else if (!ReadInter(type)) {
      return false;
    }

    if (!(mb.mb_type & kMbIntra16x16)) {
      const int cbp = source_.ReadCbp((mb.mb_type & kMbNxN) != 0);
      if (cbp < 0) return false;
      mb.cbp = static_cast<uint16_t>(cbp);
      if (!intra && c_.transform8x8_allowed && (cbp & kCbpLuma) != 0 && source_.ReadTransform8x8Flag()) {
        mb.mb_type |= kMbTransform8x8;
      }
    }
    if (mb.cbp == 0 && !(mb.mb_type & kMbIntra16x16)) {
      c_.last_qp_delta = 0;
      NoResidual();
    } else {
      const int delta = source_.ReadQpDelta();
      if (delta < -26 || delta > 25) return false;
      c_.last_qp_delta = delta;
      if (delta != 0) c_.qp = static_cast<uint8_t>((c_.qp + delta + 52) % 52);
      if (!ReadResidual(intra)) return false;
    }
    if (c_.watermark != nullptr && c_.slice.type == kSliceI) [[unlikely]]
      c_.watermark->ExtractWatermarkBits(c_.coef + 256);
    return true;
  }

 private:
  static constexpr uint16_t kTypesP[5] = {0x1000, 0x3001, 0x3002, 0x3003, 0x3003};
  static constexpr uint16_t kTypesB[23] = {0x0800, 0x1000, 0x4000, 0x5000, 0x3001, 0x3002, 0xC001, 0xC002,
                                           0x9001, 0x9002, 0x6001, 0x6002, 0xB001, 0xB002, 0xE001, 0xE002,
                                           0x7001, 0x7002, 0xD001, 0xD002, 0xF001, 0xF002, 0x0003};

  void NoResidual() {
    AvcMbRecord& mb = *c_.mb;
    std::memset(mb.nnz_bottom, 0,
                sizeof mb.nnz_bottom + sizeof mb.nnz_right + sizeof mb.nnz_chroma_bottom + sizeof mb.nnz_chroma_right);
  }
  void NoMvd() {
    if constexpr (Source::kCabac) {
      AvcMbRecord& mb = *c_.mb;
      std::memset(mb.mvd_bottom, 0, sizeof mb.mvd_bottom + sizeof mb.mvd_right);
    }
  }

  void ReadSkipped() {
    AvcMbRecord& mb = *c_.mb;
    if (c_.slice.type == kSliceP) {
      AVCDEC_PredictPSkip(c_);
      mb.mb_type = kMbSkip;
    } else {
      PredictDirect(kMbSkip);
    }
    NoMvd();
    NoResidual();
    c_.last_qp_delta = 0;
  }

  void PredictDirect(uint32_t kind) {
    AVCDEC_LoadMotionNeighbours(c_);
    c_.mb->mb_type = static_cast<uint16_t>(kind | AVCDEC_PredictDirect(c_));
    c_.mb->direct = 15;
  }

  bool ReadInter(uint32_t type) {
    AvcMbRecord& mb = *c_.mb;
    if (c_.slice.type == kSliceB && type == 0) {
      PredictDirect(kMbDirect);
      NoMvd();
      c_.transform8x8_allowed &= c_.sps->direct_8x8_inference_flag;
      return true;
    }
    mb.mb_type = c_.slice.type == kSliceP ? kTypesP[type] : kTypesB[type];
    AVCDEC_LoadMotionNeighbours(c_);
    if constexpr (Source::kCabac) AVCDEC_LoadMvdNeighbours(c_);
    if ((mb.mb_type & kMbClass) == 3) {
      const int mb_class = motion_.Read8x8(c_.slice.type == kSliceP && type == 4);
      if (mb_class < 0) return false;
      mb.mb_type = static_cast<uint16_t>((mb.mb_type & ~kMbClass) | mb_class);
      // With direct blocks in 4x4 units the class is 4 even if nothing else is that small.
      c_.transform8x8_allowed &= mb_class == 3 && (mb.direct == 0 || c_.sps->direct_8x8_inference_flag);
    } else if (!motion_.Read(mb.mb_type)) {
      return false;
    }
    AVCDEC_StoreMbMotion(c_);
    if constexpr (Source::kCabac) AVCDEC_StoreMvd(c_);
    return true;
  }

  // type 0 I_NxN, 1 to 24 Intra 16x16.
  bool ReadIntra(uint32_t type) {
    AvcMbRecord& mb = *c_.mb;
    if (c_.slice.type != kSliceI) {
      AVCDEC_StoreNoMotion(c_);
      NoMvd();
    }
    if (type == 0) {
      mb.mb_type = kMbNxN;
      if (c_.transform8x8_allowed && source_.ReadTransform8x8Flag()) mb.mb_type |= kMbTransform8x8;
      if (!ReadIntraModes()) return false;
    } else {
      static constexpr uint8_t kModes[4] = {2, 1, 0, 3};  // Intra16x16PredMode to the decoder's order
      mb.mb_type = kMbIntra16x16;
      mb.cbp = static_cast<uint16_t>((type - 1) / 4 % 3 << 4 | (type >= 13 ? kCbpLuma : 0));
      c_.i16x16_mode = kModes[(type - 1) % 4];
    }
    const uint32_t chroma_mode = static_cast<uint32_t>(source_.ReadChromaMode());
    if (chroma_mode > 3) return false;
    mb.mb_type |= static_cast<uint16_t>(chroma_mode << kMbChromaModeShift);
    return AVCDEC_CheckIntraModes(c_);
  }

  bool ReadIntraModes() {
    AvcMbRecord& mb = *c_.mb;
    int8_t* const modes = c_.cache.ipred;
    AVCDEC_LoadIntraModeNeighbours(c_);
    const int step = mb.mb_type & kMbTransform8x8 ? 4 : 1;
    for (int i = 0; i < 16; i += step) {
      int8_t* const at = modes + kAvcCacheIndex[i];
      const int predicted = std::min(at[-1], at[-kAvcCacheStep]);
      const int mode = source_.ReadIntraMode(predicted < 0 ? 2 : predicted);
      if (static_cast<uint32_t>(mode) > 8) return false;
      *at = static_cast<int8_t>(mode);
      if (step == 4) at[1] = at[kAvcCacheStep] = at[kAvcCacheStep + 1] = static_cast<int8_t>(mode);
    }
    std::memcpy(mb.ipred_bottom, modes + kAvcCacheOrigin + 3 * kAvcCacheStep, 4);
    for (int row = 0; row < 4; ++row) mb.ipred_right[row] = modes[kAvcCacheOrigin + 3 + kAvcCacheStep * row];
    if (c_.watermark != nullptr && c_.slice.type == kSliceI) [[unlikely]] {
      c_.watermark->ExtractModeWatermark(modes + kAvcCacheOrigin, c_.mb_x, c_.mb_y);
    }
    return true;
  }

  bool ReadPcm() {
    AvcMbRecord& mb = *c_.mb;
    c_.pcm = source_.ReadPcm();
    if (c_.pcm == nullptr) return false;
    if (c_.slice.type != kSliceI) {
      AVCDEC_StoreNoMotion(c_);
      NoMvd();
    }
    mb.mb_type = kMbPcm;
    mb.cbp = kCbpPcm;
    c_.last_qp_delta = 0;
    std::memset(mb.nnz_bottom, 16,
                sizeof mb.nnz_bottom + sizeof mb.nnz_right + sizeof mb.nnz_chroma_bottom + sizeof mb.nnz_chroma_right);
    return true;
  }

  template <AvcBlockKind kind>
  bool ReadBlock(int entry, int16_t* levels) {
    const int count = source_.template ReadBlock<kind>(entry, levels);
    if (count < 0) return false;
    if constexpr (kind != kLumaDc && kind != kChromaDc && kind != kLuma8x8) {
      c_.cache.nnz[entry] = static_cast<uint8_t>(count);
    }
    return true;
  }

  // The 16 luma blocks of those 8x8 blocks that have coefficients.
  template <AvcBlockKind kind>
  bool ReadLumaBlocks() {
    for (int i8 = 0; i8 < 4; ++i8) {
      if (!(c_.mb->cbp >> i8 & 1)) continue;
      int16_t* const levels = c_.coef + 16 * (8 * (i8 >> 1) + 2 * (i8 & 1));
      const int entry = kAvcCacheIndex[4 * i8];
      if (!ReadBlock<kind>(entry, levels) || !ReadBlock<kind>(entry + 1, levels + 16) ||
          !ReadBlock<kind>(entry + kAvcCacheStep, levels + 64) ||
          !ReadBlock<kind>(entry + kAvcCacheStep + 1, levels + 80)) {
        return false;
      }
    }
    return true;
  }

  bool ReadResidual(bool intra) {
    AvcMbRecord& mb = *c_.mb;
    AVCDEC_LoadNnzNeighbours(c_, Source::kCabac ? intra : 64);
    if (mb.mb_type & kMbIntra16x16) {
      std::memset(c_.luma_dc, 0, sizeof c_.luma_dc);
      if (!ReadBlock<kLumaDc>(kAvcCacheOrigin, c_.luma_dc)) return false;
      if ((mb.cbp & kCbpLuma) != 0 && !ReadLumaBlocks<kLumaAc>()) return false;
    } else if (mb.mb_type & kMbTransform8x8) {
      for (int i8 = 0; i8 < 4; ++i8) {
        if (!(mb.cbp >> i8 & 1)) continue;
        if (!ReadBlock<kLuma8x8>(kAvcCacheIndex[4 * i8], c_.coef + 64 * i8)) return false;
      }
    } else if (!ReadLumaBlocks<kLuma4x4>()) {
      return false;
    }
    if (mb.cbp & kCbpChroma) {
      if (!ReadBlock<kChromaDc>(0, c_.coef + 256) || !ReadBlock<kChromaDc>(1, c_.coef + 320)) return false;
      if (mb.cbp & 0x20) {
        for (int plane = 0; plane < 2; ++plane) {
          for (int i = 0; i < 4; ++i) {
            const int entry = kAvcNnzChroma[plane] + kAvcCacheStep * (i >> 1) + (i & 1);
            if (!ReadBlock<kChromaAc>(entry, c_.coef + 256 + 64 * plane + 16 * i)) return false;
          }
        }
      }
    }
    AVCDEC_StoreNnz(c_);
    if (!intra) AVCDEC_FindCodedBlocks(c_);
    return true;
  }

  AvcDecContext& c_;
  Source& source_;
  AvcMotionReader<Source> motion_;
};

}  // namespace tessel
