#include "codec/hevc/parameter_sets.h"

#include <algorithm>
#include <cstdlib>
#include <new>
#include <utility>
#include <vector>

#include "codec/common/video_signal.h"
#include "codec/hevc/hevcdec.h"

namespace tessel {
namespace {

constexpr uint32_t kProbedPpsIds = 4, kProbedSpsIds = 2;
constexpr uint32_t kMostBufferedPictures = 16;
constexpr uint32_t kMostShortTermSets = 64;
constexpr int32_t kMostChromaQpOffset = 12;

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
    if (max_dec_pic_buffering_minus1 >= kMostBufferedPictures || *reorder_depth > max_dec_pic_buffering_minus1)
      return false;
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

// Behind num_long_term_ref_pics_sps. Damage from here on does no harm.
PictureColours ReadColours(BitReader& sps, const HevcSps& head) {
  sps.Skip(uint64_t{head.long_term_pictures} * (head.log2_max_poc_lsb_minus4 + 4 + 1));
  sps.Skip(2);  // sps_temporal_mvp_enabled_flag, strong_intra_smoothing_enabled_flag
  return sps.Flag() ? ReadVideoSignal(sps) : PictureColours();
}

// A set that is another one moved, with that one's own picture as a further candidate.
ShortTermSet PredictShortTermSet(BitReader& rbsp, ShortTermSet candidates) {
  const bool backwards = rbsp.Flag();  // delta_rps_sign
  const int64_t distance = int64_t{rbsp.Ue()} + 1;
  candidates.emplace_back();
  ShortTermSet set;
  for (const ShortTermReference& candidate : candidates) {
    const bool used = rbsp.Flag();
    if (used || rbsp.Flag()) set.push_back({candidate.order_distance + (backwards ? -distance : distance), used});
  }
  std::ranges::sort(set, {}, [](const ShortTermReference& reference) {
    return std::pair(reference.order_distance >= 0, std::abs(reference.order_distance));
  });
  return set;
}

CodecResult HEVCDEC_ProbeSps(BitReader& rbsp, HevcSpsInfo* info) {
  HevcSpsParams& params = *info->params;
  HevcSps sps;
  const bool good = ReadSps(rbsp, &sps);
  params.high_bit_depth = sps.bit_depth_luma_minus8 == sps.bit_depth_chroma_minus8 && sps.bit_depth_luma_minus8 > 0;
  if (!good) return HEVCDEC_SPS_REJECTED;

  // Offsets count in chroma samples, two luma samples each. 64 bits, as hostile offsets reach 2^32.
  if (2 * (uint64_t{sps.crop_left} + sps.crop_right) > sps.width) return CODEC_ERR_NO_PICTURE;
  if (2 * (uint64_t{sps.crop_top} + sps.crop_bottom) > sps.height) return CODEC_ERR_NO_PICTURE;

  size_t most_short_term = 0;
  for (const ShortTermSet& set : sps.short_term_sets) most_short_term = std::max(most_short_term, set.size());
  info->width = static_cast<int32_t>(sps.width);
  info->height = static_cast<int32_t>(sps.height);
  params.ref_count = static_cast<int32_t>(most_short_term + sps.long_term_pictures % 256 + 2);
  params.bit_depth = static_cast<int32_t>(sps.bit_depth_luma_minus8 + 8);
  params.reorder_depth = static_cast<int32_t>(sps.reorder_depth);
  params.log2_ctb_size = static_cast<int32_t>(sps.log2_ctb_size);
  params.colours = sps.colours;
  params.crop_left = static_cast<int32_t>(2 * sps.crop_left);
  params.crop_right = static_cast<int32_t>(2 * sps.crop_right);
  params.crop_top = static_cast<int32_t>(2 * sps.crop_top);
  params.crop_bottom = static_cast<int32_t>(2 * sps.crop_bottom);
  return CODEC_OK;
}

CodecResult HEVCDEC_ProbePps(BitReader& pps, HevcSpsInfo* info) {
  const PpsHead head = ReadPpsHead(pps);
  if (head.id >= kProbedPpsIds || head.sps_id >= kProbedSpsIds) return HEVCDEC_PPS_REJECTED;
  pps.Skip(2);                   // sign_data_hiding_enabled_flag, cabac_init_present_flag
  pps.Ue(), pps.Ue(), pps.Se();  // num_ref_idx_l0/l1_default_active_minus1, init_qp_minus26
  pps.Skip(2);                   // constrained_intra_pred_flag, transform_skip_enabled_flag
  if (pps.Flag()) pps.Ue();      // cu_qp_delta_enabled_flag, diff_cu_qp_delta_depth
  for (const int64_t chroma_qp_offset : {pps.Se(), pps.Se()}) {
    if (std::abs(chroma_qp_offset) > kMostChromaQpOffset) return HEVCDEC_PPS_REJECTED;
  }
  if (!pps.Ok()) return HEVCDEC_PPS_REJECTED;
  info->params->thread_mode = 0;
  return CODEC_OK;
}

// Runs a probe on a working copy: the caller's bytes still go to the decoder.
template <typename Probe>
CodecResult ProbeUnit(const uint8_t* buf, int32_t len, HevcSpsInfo* info, Probe probe) try {
  std::vector<uint8_t> unit(buf, buf + std::max(len, 0));
  const size_t size = unit.size() - HEVCDEC_RemoveEmulationBytes(unit);
  BitReader rbsp(ByteSpan(unit).first(size).subspan(std::min(size, kNalHeaderBytes)));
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
  head.id = rbsp.Ue();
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

std::optional<ShortTermSet> ReadShortTermSet(BitReader& rbsp, const std::vector<ShortTermSet>& known, bool in_slice) {
  if (!known.empty() && rbsp.Flag()) {               // inter_ref_pic_set_prediction_flag (H.265 7.3.7)
    const uint32_t back = in_slice ? rbsp.Ue() : 0;  // delta_idx_minus1
    if (back >= known.size()) return std::nullopt;
    return PredictShortTermSet(rbsp, known[known.size() - 1 - back]);
  }
  const uint32_t earlier = rbsp.Ue(), later = rbsp.Ue();
  if (earlier >= kMostBufferedPictures || later >= kMostBufferedPictures) return std::nullopt;
  ShortTermSet set;
  for (const auto& [count, sign] : {std::pair(earlier, -1), std::pair(later, 1)}) {
    int64_t distance = 0;
    for (uint32_t i = 0; i < count; ++i) {
      distance += sign * (int64_t{rbsp.Ue()} + 1);
      set.push_back({distance, rbsp.Flag()});
    }
  }
  return set;
}

bool ReadSps(BitReader& rbsp, HevcSps* sps) {
  constexpr uint32_t kChroma420 = 1, kMostBitDepth = 10, kMostOrderBits = 16;
  static_cast<SpsHead&>(*sps) = ReadSpsHead(rbsp);
  if (sps->chroma_format_idc != kChroma420 || sps->bit_depth_luma_minus8 != sps->bit_depth_chroma_minus8) return false;
  if (sps->bit_depth_luma_minus8 > kMostBitDepth - 8 || sps->log2_max_poc_lsb_minus4 > kMostOrderBits - 4) return false;
  if (sps->width < 1 || sps->width > kHevcMaxPicture || sps->height < 1 || sps->height > kHevcMaxPicture) return false;
  if (!ReadOrderingInfo(rbsp, sps->max_sub_layers_minus1, &sps->reorder_depth)) return false;

  const uint32_t log2_min_cb_minus3 = rbsp.Ue();
  sps->log2_ctb_size = log2_min_cb_minus3 + 3 + rbsp.Ue();
  if (rbsp.Ue() > log2_min_cb_minus3) return false;  // log2_min_luma_transform_block_size_minus2
  rbsp.Ue(), rbsp.Ue(), rbsp.Ue();                   // largest transform, its hierarchy depths
  if (rbsp.Flag() && rbsp.Flag() && !SkipScalingListData(rbsp)) return false;
  rbsp.Skip(2);       // amp_enabled_flag, sample_adaptive_offset_enabled_flag
  if (rbsp.Flag()) {  // pcm_enabled_flag
    if (rbsp.Bits(4) + 1 > sps->bit_depth_luma_minus8 + 8) return false;
    rbsp.Skip(4);          // depth of its chroma
    rbsp.Ue(), rbsp.Ue();  // its block sizes
    rbsp.Skip(1);
  }

  const uint32_t sets = rbsp.Ue();
  if (sets > kMostShortTermSets) return false;
  while (sps->short_term_sets.size() < sets) {
    std::optional<ShortTermSet> set = ReadShortTermSet(rbsp, sps->short_term_sets, false);
    if (!set) return false;
    sps->short_term_sets.push_back(std::move(*set));
  }
  sps->has_long_term = rbsp.Flag();
  sps->long_term_pictures = sps->has_long_term ? rbsp.Ue() : 0;
  if (!rbsp.Ok()) return false;
  sps->colours = ReadColours(rbsp, *sps);
  return true;
}

PpsHead ReadPpsHead(BitReader& pps) {
  PpsHead head;
  head.id = pps.Ue();
  head.sps_id = pps.Ue();
  pps.Skip(1);  // dependent_slice_segments_enabled_flag
  head.output_flag_present = pps.Flag();
  head.extra_slice_header_bits = pps.Bits(3);
  return head;
}

SliceHead ReadSliceHead(BitReader& slice, uint32_t nal_type) {
  SliceHead head;
  head.first_in_picture = slice.Flag();
  if (IsHevcRandomAccess(nal_type)) slice.Skip(1);  // no_output_of_prior_pics_flag
  head.pps_id = slice.Ue();
  return head;
}

const PpsHead* HEVCDEC_FindPps(const HevcPpsStore& store, uint32_t id) {
  return id < store.size() && store[id] ? &*store[id] : nullptr;
}

CodecResult HEVCDEC_ReadSliceType(const HevcPpsStore& store, BitReader& slice, uint32_t nal_type,
                                  uint32_t default_extra_bits, uint32_t* slice_type) {
  const SliceHead head = ReadSliceHead(slice, nal_type);
  if (!head.first_in_picture) return 0;
  if (head.pps_id >= kProbedPpsIds) return HEVCDEC_PPS_REJECTED;
  const PpsHead* pps = HEVCDEC_FindPps(store, head.pps_id);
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
