#include "codec/hevc/parameter_sets.h"

#include <algorithm>
#include <new>
#include <vector>

#include "codec/hevc/hevcdec.h"

namespace tessel {
namespace {

void SkipProfileTierLevel(BitReader& sps, uint32_t max_sub_layers_minus1) {  // H.265 7.3.3
  constexpr int kProfileBits = 88, kLevelBits = 8;
  sps.Skip(kProfileBits + kLevelBits);
  if (max_sub_layers_minus1 == 0) return;
  uint32_t bits_to_skip = 0;
  for (uint32_t i = 0; i < 8; ++i) {  // two flags each, reserved bits for the sub-layers that do not exist
    const bool profile = sps.Flag(), level = sps.Flag();
    if (i < max_sub_layers_minus1) bits_to_skip += (profile ? kProfileBits : 0) + (level ? kLevelBits : 0);
  }
  sps.Skip(bits_to_skip);
}

// `reorder_depth` is that of the highest sub-layer.
bool ReadOrderingInfo(BitReader& sps, uint32_t max_sub_layers_minus1, uint32_t* reorder_depth) {
  const uint32_t first = sps.Flag() ? 0 : max_sub_layers_minus1;
  for (uint32_t i = first; i <= max_sub_layers_minus1; ++i) {
    const uint32_t max_dec_pic_buffering_minus1 = sps.Ue();
    *reorder_depth = sps.Ue();  // sps_max_num_reorder_pics
    sps.Ue();                   // sps_max_latency_increase_plus1
    if (max_dec_pic_buffering_minus1 > 15 || *reorder_depth > max_dec_pic_buffering_minus1) return false;
  }
  return true;
}

bool SkipScalingListData(BitReader& sps) {  // H.265 7.3.4, version 1: the 32x32 lists are two
  for (uint32_t size_id = 0; size_id < 4; ++size_id) {
    for (uint32_t matrix_id = 0; matrix_id < (size_id == 3 ? 2u : 6u); ++matrix_id) {
      if (!sps.Flag()) {                         // scaling_list_pred_mode_flag
        if (sps.Ue() > matrix_id) return false;  // scaling_list_pred_matrix_id_delta
        continue;
      }
      if (size_id > 1) sps.Se();  // scaling_list_dc_coef_minus8
      for (int left = std::min(64, 1 << (4 + 2 * size_id)); left > 0; --left) sps.Se();
    }
  }
  return true;
}

// Reads one set (H.265 7.3.7); `delta_pocs` is NumDeltaPocs of the set before and becomes that of this one.
bool ReadShortTermRefSet(BitReader& sps, bool first, uint32_t* delta_pocs) {
  if (!first && sps.Flag()) {  // inter_ref_pic_set_prediction_flag
    sps.Skip(1);               // delta_rps_sign
    sps.Ue();                  // abs_delta_rps_minus1
    uint32_t count = 0;
    for (uint32_t left = *delta_pocs + 1; left > 0; --left) {
      // used_by_curr_pic_flag, and use_delta_flag where that is 0
      if (sps.Flag() || sps.Flag()) ++count;
    }
    *delta_pocs = count;
    return true;
  }
  const uint32_t negative = sps.Ue(), positive = sps.Ue();
  if (negative > 15 || positive > 15) return false;
  *delta_pocs = negative + positive;
  for (uint32_t left = *delta_pocs; left > 0; --left) sps.Ue(), sps.Skip(1);  // delta_poc_minus1, used_by_curr_pic
  return true;
}

// Reads an SPS up to num_long_term_ref_pics_sps; nothing behind it matters to the decoder's creation.
CodecResult HEVCDEC_ProbeSps(BitReader& sps, HevcSpsInfo* info) {
  const SpsHead head = ReadSpsHead(sps);
  const uint32_t bit_depth = head.bit_depth_luma_minus8 + 8;
  const bool same_depths = head.bit_depth_luma_minus8 == head.bit_depth_chroma_minus8;
  info->params->high_bit_depth = same_depths && head.bit_depth_luma_minus8 > 0;
  if (!same_depths || head.chroma_format_idc != 1 || head.bit_depth_luma_minus8 > 2) return HEVCDEC_SPS_REJECTED;
  if (head.log2_max_poc_lsb_minus4 > 12) return HEVCDEC_SPS_REJECTED;
  if (head.width < 1 || head.width > kHevcMaxPicture) return HEVCDEC_SPS_REJECTED;
  if (head.height < 1 || head.height > kHevcMaxPicture) return HEVCDEC_SPS_REJECTED;
  uint32_t reorder_depth = 0;
  if (!ReadOrderingInfo(sps, head.max_sub_layers_minus1, &reorder_depth)) return HEVCDEC_SPS_REJECTED;

  const uint32_t log2_min_cb_minus3 = sps.Ue();
  const uint32_t log2_diff_max_min_cb = sps.Ue();
  const uint32_t log2_min_tb_minus2 = sps.Ue();
  sps.Ue();  // log2_diff_max_min_luma_transform_block_size
  if (log2_min_tb_minus2 > log2_min_cb_minus3) return HEVCDEC_SPS_REJECTED;
  sps.Ue(), sps.Ue();  // max_transform_hierarchy_depth
  if (sps.Flag() && sps.Flag() && !SkipScalingListData(sps)) return HEVCDEC_SPS_REJECTED;
  sps.Skip(2);       // amp_enabled_flag, sample_adaptive_offset_enabled_flag
  if (sps.Flag()) {  // pcm_enabled_flag
    const uint32_t pcm_depth = sps.Bits(4) + 1;
    sps.Skip(4);
    sps.Ue(), sps.Ue();  // PCM block sizes
    sps.Skip(1);
    if (pcm_depth > bit_depth) return HEVCDEC_SPS_REJECTED;
  }

  const uint32_t short_term_sets = sps.Ue();
  if (short_term_sets > 64) return HEVCDEC_SPS_REJECTED;
  uint32_t delta_pocs = 0, most_delta_pocs = 0;
  for (uint32_t i = 0; i < short_term_sets; ++i) {
    if (!ReadShortTermRefSet(sps, i == 0, &delta_pocs)) return HEVCDEC_SPS_REJECTED;
    most_delta_pocs = std::max(most_delta_pocs, delta_pocs);
  }
  const uint32_t long_term_pictures = sps.Flag() ? sps.Ue() % 256 : 0;
  if (!sps.Ok()) return HEVCDEC_SPS_REJECTED;

  // Offsets count in chroma samples, two luma samples each. 64 bits, as hostile offsets reach 2^32.
  if (2 * (uint64_t{head.crop_left} + head.crop_right) > head.width) return CODEC_ERR_NO_PICTURE;
  if (2 * (uint64_t{head.crop_top} + head.crop_bottom) > head.height) return CODEC_ERR_NO_PICTURE;

  info->width = static_cast<int32_t>(head.width);
  info->height = static_cast<int32_t>(head.height);
  HevcSpsParams& params = *info->params;
  params.ref_count = static_cast<int32_t>(most_delta_pocs + long_term_pictures + 2);
  params.bit_depth = static_cast<int32_t>(bit_depth);
  params.reorder_depth = static_cast<int32_t>(reorder_depth);
  params.log2_ctb_size = static_cast<int32_t>(log2_min_cb_minus3 + 3 + log2_diff_max_min_cb);
  params.crop_left = static_cast<int32_t>(2 * head.crop_left);
  params.crop_right = static_cast<int32_t>(2 * head.crop_right);
  params.crop_top = static_cast<int32_t>(2 * head.crop_top);
  params.crop_bottom = static_cast<int32_t>(2 * head.crop_bottom);
  return CODEC_OK;
}

CodecResult HEVCDEC_ProbePps(BitReader& pps, HevcSpsInfo* info) {
  if (pps.Ue() >= 4 || pps.Ue() >= 2) return HEVCDEC_PPS_REJECTED;  // ids of the PPS and its SPS
  pps.Skip(1 + 1 + 3 + 1 + 1);   // flags from dependent_slice_segments_enabled_flag to cabac_init_present_flag
  pps.Ue(), pps.Ue(), pps.Se();  // num_ref_idx_l0/l1_default_active_minus1, init_qp_minus26
  pps.Skip(2);                   // constrained_intra_pred_flag, transform_skip_enabled_flag
  if (pps.Flag()) pps.Ue();      // cu_qp_delta_enabled_flag, diff_cu_qp_delta_depth
  const int32_t cb_offset = pps.Se(), cr_offset = pps.Se();
  if (cb_offset < -12 || cb_offset > 12 || cr_offset < -12 || cr_offset > 12) return HEVCDEC_PPS_REJECTED;
  if (!pps.Ok()) return HEVCDEC_PPS_REJECTED;
  info->params->thread_mode = 0;
  return CODEC_OK;
}

// Runs a probe on a working copy: the caller's bytes still go to the decoder.
template <typename Probe>
CodecResult ProbeUnit(const uint8_t* buf, int32_t len, HevcSpsInfo* info, Probe probe) try {
  std::vector<uint8_t> unit(buf, buf + std::max(len, 0));
  const size_t size = unit.size() - HEVCDEC_RemoveEmulationBytes(unit);
  BitReader rbsp(ByteSpan(unit).first(size).subspan(std::min<size_t>(size, 2)));
  return probe(rbsp, info);
} catch (const std::bad_alloc&) {
  return CODEC_ERR_MEMORY;
}

}  // namespace

SpsHead ReadSpsHead(BitReader& rbsp) {
  SpsHead head;
  rbsp.Skip(4);  // sps_video_parameter_set_id
  head.max_sub_layers_minus1 = rbsp.Bits(3);
  rbsp.Skip(1);  // sps_temporal_id_nesting_flag
  SkipProfileTierLevel(rbsp, head.max_sub_layers_minus1);
  rbsp.Ue();  // sps_seq_parameter_set_id
  head.chroma_format_idc = rbsp.Ue();
  if (head.chroma_format_idc == 3) rbsp.Skip(1);  // separate_colour_plane_flag
  head.width = rbsp.Ue();
  head.height = rbsp.Ue();
  if (rbsp.Flag()) {  // conformance_window_flag
    head.crop_left = rbsp.Ue();
    head.crop_right = rbsp.Ue();
    head.crop_top = rbsp.Ue();
    head.crop_bottom = rbsp.Ue();
  }
  head.bit_depth_luma_minus8 = rbsp.Ue();
  head.bit_depth_chroma_minus8 = rbsp.Ue();
  head.log2_max_poc_lsb_minus4 = rbsp.Ue();
  return head;
}

PpsHead ReadPpsHead(BitReader& pps) {
  PpsHead head;
  head.id = pps.Ue();
  pps.Ue();     // pps_seq_parameter_set_id
  pps.Skip(2);  // dependent_slice_segments_enabled_flag, output_flag_present_flag
  head.extra_slice_header_bits = pps.Bits(3);
  return head;
}

const PpsHead* HEVCDEC_FindPps(const HevcPpsStore& store, uint32_t id) {
  return id < store.size() && store[id] ? &*store[id] : nullptr;
}

CodecResult HEVCDEC_ReadSliceType(const HevcPpsStore& store, BitReader& slice, uint32_t nal_type,
                                  uint32_t default_extra_bits, uint32_t* slice_type) {
  if (!slice.Flag()) return 0;                                                      // first_slice_segment_in_pic
  if (nal_type >= kNalBlaFirst && nal_type <= kNalReservedIrapLast) slice.Skip(1);  // no_output_of_prior_pics_flag
  const uint32_t pps_id = slice.Ue();
  if (pps_id >= store.size()) return HEVCDEC_PPS_REJECTED;
  const PpsHead* pps = HEVCDEC_FindPps(store, pps_id);
  slice.Skip(pps ? pps->extra_slice_header_bits : default_extra_bits);
  *slice_type = slice.Ue();
  return CODEC_OK;
}

CodecResult HEVCDEC_GetSpsInfo(const uint8_t* buf, int32_t len, HevcSpsInfo* info) {
  if (!info || !info->params) return CODEC_ERR_NULL;
  if (!buf) return CODEC_ERR_MEMORY;
  info->width = info->height = 0;
  return ProbeUnit(buf, len, info, HEVCDEC_ProbeSps);
}

CodecResult HEVCDEC_GetPpsInfo(const uint8_t* buf, int32_t len, HevcSpsInfo* info) {
  if (!info || !info->params) return CODEC_ERR_NULL;
  if (!buf) return CODEC_ERR_MEMORY;
  return ProbeUnit(buf, len, info, HEVCDEC_ProbePps);
}

}  // namespace tessel
