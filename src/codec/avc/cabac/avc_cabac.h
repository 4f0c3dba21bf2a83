// The CABAC element source (clause 9.3) of the macroblock layer; avc_macroblock.h says what its members give. Context
// indices are the standard's.
#pragma once

#include "codec/avc/cabac/avc_cabac_engine.h"
#include "codec/avc/core/avc_macroblock.h"

namespace tessel {

// Fills the states of all contexts for a slice (clause 9.3.1.1).
void AVCDEC_InitCabacStates(AvcSliceType type, int slice_qp, int cabac_init_idc, AvcCabacState* states);

class AvcCabacSource {
 public:
  static constexpr bool kCabac = true;

  explicit AvcCabacSource(AvcDecContext& context) : c_(context), scan_(kAvcScan[context.slice.field_picture]) {}

  bool Start();
  bool ReadSkip();
  int ReadMbType();
  const uint8_t* ReadPcm();
  bool ReadTransform8x8Flag();
  int ReadIntraMode(int predicted);
  int ReadChromaMode();
  int ReadSubMbType();
  int ReadRefIndex(int list, int entry, int count);
  AvcMv ReadMvd(int list, int entry);
  int ReadCbp(bool intra_nxn);
  int ReadQpDelta();
  bool EndOfSlice() { return engine_.Terminate(); }
  // A few bits more may be read from a slice that lost its last bytes.
  bool Overrun() const { return damaged_ || engine_.Overrun() > 64; }

  template <AvcBlockKind kind>
  int ReadBlock(int entry, int16_t* levels) {
    if constexpr (kind != kLuma8x8) {
      const uint32_t coded = Decide(85 + 4 * kind + CodedNeighbours<kind>(entry));
      if (coded == 0) return 0;  // the most frequent block of all
    }
    if constexpr (kind == kLumaDc) c_.mb->cbp |= kCbpLumaDc;
    if constexpr (kind == kChromaDc) c_.mb->cbp |= static_cast<uint16_t>(kCbpCbDc << entry);
    if constexpr (kind == kLuma8x8) {
      uint8_t* const nnz = c_.cache.nnz + entry;
      nnz[0] = nnz[1] = nnz[kAvcCacheStep] = nnz[kAvcCacheStep + 1] = 1;
    }
    return ReadLevels(kind, levels);
  }

 private:
  uint32_t Decide(int context) { return engine_.Decide(states_[context]); }

  // ctxIdxInc of the elements that ask both neighbouring macroblocks the same question.
  template <typename Test>
  int CountNeighbours(Test test) const {
    return ((c_.avail & AVC_LEFT) && test(c_.mb[-1])) + ((c_.avail & AVC_TOP) && test(*c_.mb_above));
  }

  // ctxIdxInc of coded_block_flag.
  template <AvcBlockKind kind>
  int CodedNeighbours(int entry) const {
    if constexpr (kind == kLumaDc || kind == kChromaDc) {
      const uint32_t flag = kind == kLumaDc ? kCbpLumaDc : kCbpCbDc << entry;
      const bool missing = (c_.mb->mb_type & kMbIntra) != 0;
      const auto coded = [&](uint32_t side, const AvcMbRecord& mb) {
        return c_.avail & side ? (mb.cbp & flag) != 0 || (mb.mb_type & kMbPcm) : missing;
      };
      return coded(AVC_LEFT, c_.mb[-1]) + 2 * coded(AVC_TOP, *c_.mb_above);
    } else {
      return (c_.cache.nnz[entry - 1] != 0) + 2 * (c_.cache.nnz[entry - kAvcCacheStep] != 0);
    }
  }

  int ReadIntraType(int prefix);
  int ReadMvdComponent(AvcCabacEngine& engine, int context, int neighbours);
  int ReadLevels(AvcBlockKind kind, int16_t* levels);
  template <bool k8x8>
  int ReadLevelsOf(AvcBlockKind kind, const uint8_t* scan, int16_t* levels);

  AvcDecContext& c_;
  AvcCabacEngine engine_;
  const AvcScan& scan_;
  bool damaged_ = false;  // a code longer than any that makes sense
  AvcCabacState states_[avc_cabac::kContextCount];
};

}  // namespace tessel
