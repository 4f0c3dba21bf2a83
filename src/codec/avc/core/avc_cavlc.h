// The CAVLC element source (clauses 9.1 and 9.2) of the macroblock layer; avc_macroblock.h says what its members give.
#pragma once

#include "codec/avc/core/avc_macroblock.h"

namespace tessel {

class AvcCavlcSource {
 public:
  static constexpr bool kCabac = false;

  explicit AvcCavlcSource(AvcDecContext& context)
      : c_(context), bits_(context.bits), scan_(kAvcScan[context.slice.field_picture]) {}

  bool Start() { return true; }

  bool ReadSkip() {
    if (skip_run_ < 0) skip_run_ = static_cast<int32_t>(std::min(bits_.ReadUe(), uint32_t{INT32_MAX}));
    return skip_run_-- > 0;
  }
  int ReadMbType() { return static_cast<int>(bits_.ReadUe()); }
  const uint8_t* ReadPcm();
  bool ReadTransform8x8Flag() { return bits_.ReadFlag(); }
  int ReadIntraMode(int predicted) {
    const uint32_t code = bits_.PeekBits(4);  // the flag and, when it is 0, rem_intra4x4_pred_mode
    bits_.Drop(code & 8 ? 1 : 4);
    const int rem = static_cast<int>(code);
    return code & 8 ? predicted : rem < predicted ? rem : rem + 1;
  }
  int ReadChromaMode() { return static_cast<int>(bits_.ReadUe()); }
  int ReadSubMbType() { return static_cast<int>(bits_.ReadUe()); }
  int ReadRefIndex(int, int, int count) { return count == 2 ? !bits_.ReadFlag() : static_cast<int>(bits_.ReadUe()); }
  AvcMv ReadMvd(int, int) {
    const int32_t x = bits_.ReadSe();
    const int32_t y = bits_.ReadSe();
    return {static_cast<int16_t>(x), static_cast<int16_t>(y)};
  }
  int ReadCbp(bool intra_nxn) { return bits_.ReadMe(intra_nxn); }
  int ReadQpDelta() { return bits_.ReadSe(); }

  template <AvcBlockKind kind>
  int ReadBlock(int entry, int16_t* levels) {
    static constexpr uint8_t kScanDc[4] = {0, 16, 32, 48};
    if constexpr (kind == kChromaDc) {
      return ReadCoefficients<4>(-1, kScanDc, levels);
    } else if constexpr (kind == kLuma8x8) {
      return Read8x8(entry, levels);
    } else if constexpr (kind == kLumaAc || kind == kChromaAc) {
      return ReadCounted<15>(entry, scan_.scan4x4 + 1, levels);
    } else {
      return ReadCounted<16>(entry, scan_.scan4x4, levels);
    }
  }

  bool EndOfSlice() { return skip_run_ <= 0 && !bits_.MoreData(); }
  // A few bits more may be read from a slice that lost its last byte.
  bool Overrun() const { return bits_.Position() > bits_.End() + 64; }

 private:
  // nC, clause 9.2.1. The neighbours that are not available count 64.
  int Context(int entry) const {
    const int sum = c_.cache.nnz[entry - 1] + c_.cache.nnz[entry - kAvcCacheStep];
    return sum < 64 ? (sum + 1) >> 1 : sum & 31;
  }

  template <int kMax>
  int ReadCounted(int entry, const uint8_t* scan, int16_t* levels) {
    const int context = Context(entry);
    if (context < 2 && bits_.PeekBits(1) != 0) {  // nothing: the most frequent block of all
      bits_.Drop(1);
      return 0;
    }
    return ReadCoefficients<kMax>(context, scan, levels);
  }

  // kMax: 16, 15 or 4 coefficients. Their number, -1 when the codes make no sense.
  template <int kMax>
  int ReadCoefficients(int context, const uint8_t* scan, int16_t* levels);
  int Read8x8(int entry, int16_t* levels);

  AvcDecContext& c_;
  AvcBitReader bits_;
  const AvcScan& scan_;
  int32_t skip_run_ = -1;  // skipped macroblocks still to come; -1: read the next mb_skip_run first
};

}  // namespace tessel
