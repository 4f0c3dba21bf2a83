// The slice data loop (clause 7.3.4), written once for both entropy coders: parses and reconstructs the macroblocks of
// one slice and tells other pictures' threads which rows are final.
#pragma once

#include "codec/avc/core/avc_macroblock.h"
#include "codec/common/video_dec.h"

namespace tessel {

// Each runs AvcDecodeSliceData over its element source. CODEC_OK, CODEC_ERR_BITSTREAM for damage.
CodecResult AVCDEC_DecodeCavlcSlice(AvcDecContext& context);
CodecResult AVCDEC_DecodeCabacSlice(AvcDecContext& context);

void AVCDEC_StartMacroblock(AvcDecContext& c, int mb_x, int mb_y);
void AVCDEC_ReconstructMb(AvcDecContext& c);
void AVCDEC_StoreColocated(AvcDecContext& c);
// Macroblock row `mb_y` is decoded: the row above it is final, after the last one all are.
void AVCDEC_ReportRowProgress(AvcDecContext& c, int mb_y);

template <class Source>
CodecResult AvcDecodeSliceData(AvcDecContext& c) {
  Source source(c);
  if (!source.Start()) return CODEC_ERR_BITSTREAM;
  AvcMacroblockLayer<Source> layer(c, source);
  std::memset(c.coef, 0, sizeof c.coef);  // a damaged slice may have left something

  int mb_x = static_cast<int>(c.slice.first_mb_in_slice) % c.mb_width;
  int mb_y = static_cast<int>(c.slice.first_mb_in_slice) / c.mb_width;
  for (; mb_y < c.mb_height; ++mb_y, mb_x = 0) {
    for (; mb_x < c.mb_width; ++mb_x) {
      AVCDEC_StartMacroblock(c, mb_x, mb_y);
      if (!layer.Read() || source.Overrun()) return CODEC_ERR_BITSTREAM;
      AVCDEC_ReconstructMb(c);
      if (c.col != nullptr) AVCDEC_StoreColocated(c);
      ++c.next_mb;
      if (!source.EndOfSlice()) continue;
      if (mb_x == c.mb_width - 1) AVCDEC_ReportRowProgress(c, mb_y);
      return CODEC_OK;
    }
    AVCDEC_ReportRowProgress(c, mb_y);
    if (c.stop->load(std::memory_order_relaxed)) return CODEC_ERR_BITSTREAM;
  }
  return CODEC_OK;
}

}  // namespace tessel
