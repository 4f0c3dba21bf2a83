#include "codec/avc/core/avc_slice_header.h"

#include <algorithm>

namespace tessel {
namespace {

// ref_pic_list_modification() of one list.
bool ReadListCommands(AvcBitReader& bits, int list, AvcSliceHeader& h) {
  h.list_command_count[list] = 0;
  if (!bits.ReadFlag()) return true;
  for (;;) {
    const uint32_t idc = bits.ReadUe();
    if (idc == 3) return true;
    if (idc > 2 || h.list_command_count[list] >= h.ref_count[list]) return false;
    h.list_commands[list][h.list_command_count[list]++] = {static_cast<uint8_t>(idc), bits.ReadUe()};
  }
}

// A weight and its offset; both are 8-bit values in the stream.
bool ReadWeight(AvcBitReader& bits, int16_t& weight, int16_t& offset) {
  const int32_t w = bits.ReadSe();
  const int32_t o = bits.ReadSe();
  weight = static_cast<int16_t>(w);
  offset = static_cast<int16_t>(o);
  return w >= -128 && w <= 127 && o >= -128 && o <= 127;
}

bool AVCDEC_read_pred_weight_table(AvcBitReader& bits, AvcSliceHeader& h) {
  AvcWeights& weights = h.weights;
  const uint32_t luma_denom = bits.ReadUe();
  const uint32_t chroma_denom = bits.ReadUe();
  if (luma_denom > 7 || chroma_denom > 7) return false;
  weights.luma_log2_weight_denom = static_cast<int32_t>(luma_denom);
  weights.chroma_log2_weight_denom = static_cast<int32_t>(chroma_denom);
  for (int list = 0; list < h.list_count; ++list) {
    weights.present[list] = 0;
    for (int i = 0; i < h.ref_count[list]; ++i) {
      int16_t* const weight = weights.weight[list][i];
      int16_t* const offset = weights.offset[list][i];
      weight[0] = static_cast<int16_t>(1 << luma_denom);
      weight[1] = weight[2] = static_cast<int16_t>(1 << chroma_denom);
      offset[0] = offset[1] = offset[2] = 0;
      bool present = false;
      if (bits.ReadFlag()) {
        present = true;
        if (!ReadWeight(bits, weight[0], offset[0])) return false;
      }
      if (bits.ReadFlag()) {
        present = true;
        if (!ReadWeight(bits, weight[1], offset[1]) || !ReadWeight(bits, weight[2], offset[2])) return false;
      }
      if (present) weights.present[list] |= 1u << i;
    }
  }
  return true;
}

// dec_ref_pic_marking().
bool ReadMarking(AvcBitReader& bits, AvcSliceHeader& h) {
  h.marking_command_count = 0;
  if (h.idr) {
    bits.SkipBits(1);  // no_output_of_prior_pics_flag: pictures leave in decoding order, at once
    h.long_term_reference_flag = bits.ReadFlag();
    return true;
  }
  h.adaptive_ref_pic_marking_mode_flag = bits.ReadFlag();
  if (!h.adaptive_ref_pic_marking_mode_flag) return true;
  for (;;) {
    const uint32_t operation = bits.ReadUe();
    if (operation == 0) return true;
    if (operation > 6 || h.marking_command_count >= std::size(h.marking_commands)) return false;
    AvcMarkingCommand command = {static_cast<uint8_t>(operation), 0, 0};
    if (operation == 1 || operation == 3) command.difference_of_pic_nums_minus1 = bits.ReadUe();
    if (operation == 2 || operation == 3 || operation == 4 || operation == 6) command.long_term = bits.ReadUe();
    h.marking_commands[h.marking_command_count++] = command;
  }
}

bool ReadDeblocking(AvcBitReader& bits, AvcSliceHeader& h) {
  const uint32_t idc = bits.ReadUe();
  if (idc > 2) return false;
  h.disable_deblocking_filter_idc = static_cast<uint8_t>(idc);
  if (idc == 1) return true;
  const int32_t a = bits.ReadSe();
  const int32_t b = bits.ReadSe();
  if (a < -6 || a > 6 || b < -6 || b > 6) return false;
  h.filter_offset_a = static_cast<int8_t>(2 * a);
  h.filter_offset_b = static_cast<int8_t>(2 * b);
  return true;
}

}  // namespace

CodecResult AVCDEC_read_slice_header(AvcBitReader& bits, const AvcParamSets& sets, bool idr, int nal_ref_idc,
                                     AvcSliceHeader& h) {
  h.idr = idr;
  h.nal_ref_idc = static_cast<uint8_t>(nal_ref_idc);
  h.first_mb_in_slice = bits.ReadUe();
  const uint32_t type = bits.ReadUe();
  if (type > 9) return CODEC_ERR_BITSTREAM;
  if (type % 5 > 2) return CODEC_ERR_UNSUPPORTED;  // SP, SI
  h.type = static_cast<AvcSliceType>(type % 5);
  h.list_count = h.type == kSliceI ? 0 : h.type == kSliceP ? 1 : 2;

  const uint32_t pps_id = bits.ReadUe();
  if (pps_id > 255 || !sets.pps[pps_id].received) return CODEC_ERR_BITSTREAM;
  const AvcPps& pps = sets.pps[pps_id];
  const AvcSps& sps = sets.sps[pps.seq_parameter_set_id];
  if (!sps.received) return CODEC_ERR_BITSTREAM;
  h.pic_parameter_set_id = static_cast<uint8_t>(pps_id);

  h.frame_num = bits.ReadBits(sps.log2_max_frame_num);
  h.field_picture = false;
  h.bottom_field = false;
  if (!sps.frame_mbs_only_flag) {
    h.field_picture = bits.ReadFlag();
    if (!h.field_picture) return CODEC_ERR_UNSUPPORTED;  // frames of interlaced sequences
    h.bottom_field = bits.ReadFlag();
  }
  const uint32_t mb_count = sps.pic_width_in_mbs * sps.frame_height_in_mbs >> h.field_picture;
  if (h.first_mb_in_slice >= mb_count) return CODEC_ERR_BITSTREAM;

  if (idr) {
    h.idr_pic_id = bits.ReadUe();
    if (h.frame_num != 0) return CODEC_ERR_BITSTREAM;
  }
  const bool bottom_order = pps.bottom_field_pic_order_in_frame_present_flag && !h.field_picture;
  h.pic_order_cnt_lsb = 0;
  h.delta_pic_order_cnt_bottom = 0;
  h.delta_pic_order_cnt[0] = h.delta_pic_order_cnt[1] = 0;
  if (sps.pic_order_cnt_type == 0) {
    h.pic_order_cnt_lsb = bits.ReadBits(sps.log2_max_pic_order_cnt_lsb);
    if (bottom_order) h.delta_pic_order_cnt_bottom = bits.ReadSe();
  } else if (sps.pic_order_cnt_type == 1 && !sps.delta_pic_order_always_zero_flag) {
    h.delta_pic_order_cnt[0] = bits.ReadSe();
    if (bottom_order) h.delta_pic_order_cnt[1] = bits.ReadSe();
  }
  h.redundant_pic_cnt = pps.redundant_pic_cnt_present_flag ? bits.ReadUe() : 0;

  if (h.type == kSliceB) h.direct_spatial_mv_pred_flag = bits.ReadFlag();
  h.ref_count[0] = h.ref_count[1] = 0;
  const bool override = h.type != kSliceI && bits.ReadFlag();
  for (int list = 0; list < h.list_count; ++list) {
    const uint32_t count = override ? bits.ReadUe() + 1 : pps.num_ref_idx_default_active[list];
    if (count == 0 || count > kAvcMaxRefs) return CODEC_ERR_BITSTREAM;
    h.ref_count[list] = static_cast<uint8_t>(count);
  }
  for (int list = 0; list < h.list_count; ++list) {
    if (!ReadListCommands(bits, list, h)) return CODEC_ERR_BITSTREAM;
  }

  h.explicit_weights =
      (pps.weighted_pred_flag && h.type == kSliceP) || (pps.weighted_bipred_idc == 1 && h.type == kSliceB);
  h.implicit_weights = pps.weighted_bipred_idc == 2 && h.type == kSliceB;
  if (h.explicit_weights && !AVCDEC_read_pred_weight_table(bits, h)) return CODEC_ERR_BITSTREAM;

  h.long_term_reference_flag = false;
  h.adaptive_ref_pic_marking_mode_flag = false;
  if (nal_ref_idc != 0 && !ReadMarking(bits, h)) return CODEC_ERR_BITSTREAM;

  h.cabac_init_idc = 0;
  if (pps.entropy_coding_mode_flag && h.type != kSliceI) {
    const uint32_t idc = bits.ReadUe();
    if (idc > 2) return CODEC_ERR_BITSTREAM;
    h.cabac_init_idc = static_cast<uint8_t>(idc);
  }
  const int64_t qp = int64_t{pps.pic_init_qp} + bits.ReadSe();
  if (qp < 0 || qp > 51) return CODEC_ERR_BITSTREAM;
  h.qp = static_cast<uint8_t>(qp);

  h.disable_deblocking_filter_idc = 0;
  h.filter_offset_a = h.filter_offset_b = 0;
  if (pps.deblocking_filter_control_present_flag && !ReadDeblocking(bits, h)) return CODEC_ERR_BITSTREAM;
  return CODEC_OK;
}

}  // namespace tessel
