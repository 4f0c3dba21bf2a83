#include "codec/svac/svac_params.h"

#include "codec/svac/svac_decoder.h"
#include "codec/svac/svac_messages.h"

namespace tessel {

bool SVACDEC_ParseSps(SvacDecoder& d) {
  constexpr uint32_t kMaxDepthMinus8 = 7;  // the loop filter's thresholds must fit into 16 bits
  const SvacSps sps = ReadSvacSps(d.bits);
  if (sps.hrd_parameters_present_flag) return false;
  // All buffers were allocated for this size when the decoder was created.
  if (sps.spatial_layers_flag != d.spatialLayersFlag || sps.width() != uint64_t(d.codedWidth) ||
      sps.height() != uint64_t(d.codedHeight)) {
    return SvacFail("error: unspport varify image size.\n");
  }
  if (d.bits.BitsLeft() < 0) return false;
  if (std::max(sps.bit_depth_luma_minus8, sps.bit_depth_chroma_minus8) > kMaxDepthMinus8) return false;
  d.spsTable.Store(sps);
  d.unit.spsActive = true;
  return true;
}

bool SVACDEC_ParsePps(SvacDecoder& d) {
  SvacBitReader& bits = d.bits;
  SvacPps pps;
  pps.pic_parameter_set_id = bits.Ue();
  pps.pps_seq_parameter_id = bits.Ue();
  const SvacSps* const sps = d.spsTable.Find(pps.pps_seq_parameter_id);
  if (!sps) return SvacFail("error: invalid sps_id S32 pps.\n");
  const int qp_bits = sps->bit_depth_luma_minus8 != 0 ? 7 : 6;
  pps.entropy_coding_mode_flag = bits.Flag();
  pps.pic_init_qp = static_cast<int>(bits.Bits(qp_bits));
  const uint32_t num_roi = sps->roi_flag ? bits.Ue() : 0;
  if (num_roi > kSvacMaxRegions) return SvacFail("num_roi is greater than supported(16 max), %d", num_roi);
  pps.regions.num_roi = static_cast<int>(num_roi);
  if (num_roi > 0) {
    pps.background_skip_flag = bits.Flag();
    pps.enh_background_skip_flag = pps.background_skip_flag || (sps->spatial_layers_flag && bits.Flag());
    pps.roi_qp = static_cast<int>(bits.Bits(qp_bits));
  }
  for (uint32_t i = 0; i < num_roi; ++i) {
    pps.regions.roi_start[i] = bits.Ue();
    pps.regions.roi_end[i] = bits.Ue();
  }
  pps.fixed_pic_qp_flag = bits.Flag();
  pps.weighted_pred_flag = bits.Flag();
  pps.deblocking_off_flag = bits.Flag();
  if (bits.BitsLeft() < 0) return false;
  d.ppsTable.Store(pps);
  return true;
}

bool SVACDEC_ParseSecurityParams(SvacDecoder& d) {
  SvacBitReader& bits = d.bits;
  const bool first_part = bits.Flag(), second_part = bits.Flag();
  if (first_part) bits.Skip(4);
  if (second_part) {
    bits.Skip(4 + 4);
    if (bits.Bits(4) != 0) bits.Skip(8 + 8);  // always two elements, whatever the count is
  }
  return bits.BitsLeft() >= 0;
}

}  // namespace tessel
