#include "codec/avc/core/avc_params.h"

#include <algorithm>
#include <cstring>

#include "codec/avc/core/avc_scan.h"

namespace tessel {
namespace {

// Tables 7-3 and 7-4, in scan order.
constexpr uint8_t kDefault4x4[2][16] = {{6, 13, 13, 20, 20, 20, 28, 28, 28, 28, 32, 32, 32, 37, 37, 42},
                                        {10, 14, 14, 20, 20, 20, 24, 24, 24, 24, 27, 27, 27, 30, 30, 34}};
constexpr uint8_t kDefault8x8[2][64] = {
    {6,  10, 10, 13, 11, 13, 16, 16, 16, 16, 18, 18, 18, 18, 18, 23, 23, 23, 23, 23, 23, 25,
     25, 25, 25, 25, 25, 25, 27, 27, 27, 27, 27, 27, 27, 27, 29, 29, 29, 29, 29, 29, 29, 31,
     31, 31, 31, 31, 31, 33, 33, 33, 33, 33, 36, 36, 36, 36, 38, 38, 38, 40, 40, 42},
    {9,  13, 13, 15, 13, 15, 17, 17, 17, 17, 19, 19, 19, 19, 19, 21, 21, 21, 21, 21, 21, 22,
     22, 22, 22, 22, 22, 22, 24, 24, 24, 24, 24, 24, 24, 24, 25, 25, 25, 25, 25, 25, 25, 27,
     27, 27, 27, 27, 27, 28, 28, 28, 28, 28, 30, 30, 30, 30, 32, 32, 32, 33, 33, 35}};

template <int kSize>
constexpr const uint8_t* Scan() {
  return kSize == 16 ? kAvcScan[0].scan4x4 : kAvcScan[0].scan8x8;
}

template <int kSize>
void CopyDefault(const uint8_t (&defaults)[kSize], uint8_t (&list)[kSize]) {
  for (int i = 0; i < kSize; ++i) list[Scan<kSize>()[i]] = defaults[i];
}

// scaling_list() of clause 7.3.2.1.1.1.
template <int kSize>
void ReadScalingList(AvcBitReader& bits, const uint8_t (&defaults)[kSize], uint8_t (&list)[kSize]) {
  int last = 8;
  int next = 8;
  for (int i = 0; i < kSize; ++i) {
    if (next != 0) next = (last + bits.ReadSe()) & 255;
    if (next == 0 && i == 0) return CopyDefault(defaults, list);
    if (next != 0) last = next;
    list[Scan<kSize>()[i]] = static_cast<uint8_t>(last);
  }
}

void ReadScalingLists(AvcBitReader& bits, int count, AvcScalingLists& scaling) {
  for (int i = 0; i < count; ++i) {
    if (!bits.ReadFlag()) continue;
    scaling.present |= static_cast<uint8_t>(1 << i);
    if (i < 6) {
      ReadScalingList(bits, kDefault4x4[i / 3], scaling.list4x4[i]);
    } else {
      ReadScalingList(bits, kDefault8x8[i - 6], scaling.list8x8[i - 6]);
    }
  }
}

// Fills the lists that did not come with their set: the first of a kind from `fall_back`, the others from the one
// before (Table 7-2).
void Complete(AvcScalingLists& scaling, const AvcScalingLists& fall_back) {
  for (int i = 0; i < 6; ++i) {
    if (scaling.present >> i & 1) continue;
    std::memcpy(scaling.list4x4[i], i % 3 == 0 ? fall_back.list4x4[i] : scaling.list4x4[i - 1], 16);
  }
  for (int i = 0; i < 2; ++i) {
    if (!(scaling.present >> (6 + i) & 1)) std::memcpy(scaling.list8x8[i], fall_back.list8x8[i], 64);
  }
}

AvcScalingLists Defaults() {
  AvcScalingLists scaling = {};
  for (int i = 0; i < 6; ++i) CopyDefault(kDefault4x4[i / 3], scaling.list4x4[i]);
  for (int i = 0; i < 2; ++i) CopyDefault(kDefault8x8[i], scaling.list8x8[i]);
  return scaling;
}

// As far as video_full_range_flag.
void ReadVui(AvcBitReader& bits, AvcSps& sps) {
  if (bits.ReadFlag() && bits.ReadBits(8) == 255) bits.SkipBits(32);  // aspect ratio
  if (bits.ReadFlag()) bits.SkipBits(1);                              // overscan
  if (bits.ReadFlag()) {
    bits.SkipBits(3);
    sps.video_full_range_flag = bits.ReadFlag();
  }
}

bool HasChromaFormat(int profile) {
  return profile == 100 || profile == 110 || profile == 122 || profile == 244 || profile == 44;
}

}  // namespace

CodecResult AVCDEC_ReadSps(AvcBitReader& bits, AvcSps& sps, uint32_t& id) {
  sps = {};
  sps.received = true;
  sps.profile_idc = static_cast<uint8_t>(bits.ReadBits(8));
  bits.SkipBits(8);  // constraint flags only narrow what the stream may use
  sps.level_idc = static_cast<uint8_t>(bits.ReadBits(8));
  id = bits.ReadUe();
  if (id > 31) return CODEC_ERR_BITSTREAM;
  if (HasChromaFormat(sps.profile_idc)) {
    if (bits.ReadUe() != 1) return CODEC_ERR_UNSUPPORTED;                        // 4:2:0
    if (bits.ReadUe() != 0 || bits.ReadUe() != 0) return CODEC_ERR_UNSUPPORTED;  // 8 bits
    if (bits.ReadFlag()) return CODEC_ERR_UNSUPPORTED;                           // lossless
    sps.seq_scaling_matrix_present_flag = bits.ReadFlag();
    if (sps.seq_scaling_matrix_present_flag) ReadScalingLists(bits, 8, sps.scaling);
  } else if (sps.profile_idc != 66 && sps.profile_idc != 77 && sps.profile_idc != 88) {
    return CODEC_ERR_UNSUPPORTED;
  }

  const uint32_t log2_max_frame_num_minus4 = bits.ReadUe();
  const uint32_t pic_order_cnt_type = bits.ReadUe();
  if (log2_max_frame_num_minus4 > 12 || pic_order_cnt_type > 2) return CODEC_ERR_BITSTREAM;
  sps.log2_max_frame_num = static_cast<uint8_t>(log2_max_frame_num_minus4 + 4);
  sps.pic_order_cnt_type = static_cast<uint8_t>(pic_order_cnt_type);
  if (pic_order_cnt_type == 0) {
    const uint32_t log2_max_pic_order_cnt_lsb_minus4 = bits.ReadUe();
    if (log2_max_pic_order_cnt_lsb_minus4 > 12) return CODEC_ERR_BITSTREAM;
    sps.log2_max_pic_order_cnt_lsb = static_cast<uint8_t>(log2_max_pic_order_cnt_lsb_minus4 + 4);
  } else if (pic_order_cnt_type == 1) {
    sps.delta_pic_order_always_zero_flag = bits.ReadFlag();
    sps.offset_for_non_ref_pic = bits.ReadSe();
    sps.offset_for_top_to_bottom_field = bits.ReadSe();
    const uint32_t cycle = bits.ReadUe();
    if (cycle > 255) return CODEC_ERR_BITSTREAM;
    sps.num_ref_frames_in_pic_order_cnt_cycle = static_cast<uint8_t>(cycle);
    for (uint32_t i = 0; i < cycle; ++i) sps.offset_for_ref_frame[i] = bits.ReadSe();
  }

  const uint32_t max_num_ref_frames = bits.ReadUe();
  if (max_num_ref_frames > kAvcMaxRefFrames) return CODEC_ERR_UNSUPPORTED;
  sps.max_num_ref_frames = static_cast<uint8_t>(max_num_ref_frames);
  sps.gaps_in_frame_num_value_allowed_flag = bits.ReadFlag();
  const uint64_t width = uint64_t{bits.ReadUe()} + 1;
  uint64_t height = uint64_t{bits.ReadUe()} + 1;
  sps.frame_mbs_only_flag = bits.ReadFlag();
  if (!sps.frame_mbs_only_flag) {
    bits.SkipBits(1);  // mb_adaptive_frame_field_flag: such pictures are refused by their slices
    height *= 2;
  }
  if (width > kAvcMaxSide / 16 || height > kAvcMaxSide / 16 || width * height > kAvcMaxMbs) return CODEC_ERR_BITSTREAM;
  sps.pic_width_in_mbs = static_cast<uint32_t>(width);
  sps.frame_height_in_mbs = static_cast<uint32_t>(height);
  sps.direct_8x8_inference_flag = bits.ReadFlag();
  sps.frame_cropping_flag = bits.ReadFlag();
  if (sps.frame_cropping_flag) {
    const uint32_t unit_y = sps.frame_mbs_only_flag ? 2 : 4;
    const uint64_t left = uint64_t{2} * bits.ReadUe();
    const uint64_t right = uint64_t{2} * bits.ReadUe();
    const uint64_t top = uint64_t{unit_y} * bits.ReadUe();
    const uint64_t bottom = uint64_t{unit_y} * bits.ReadUe();
    if (left + right >= 16 * width || top + bottom >= 16 * height) return CODEC_ERR_BITSTREAM;
    sps.crop_left = static_cast<uint32_t>(left);
    sps.crop_right = static_cast<uint32_t>(right);
    sps.crop_top = static_cast<uint32_t>(top);
    sps.crop_bottom = static_cast<uint32_t>(bottom);
  }
  if (bits.ReadFlag()) ReadVui(bits, sps);
  return CODEC_OK;
}

CodecResult AVCDEC_ReadPps(AvcBitReader& bits, AvcPps& pps, uint32_t& id) {
  pps = {};
  pps.received = true;
  id = bits.ReadUe();
  const uint32_t sps_id = bits.ReadUe();
  if (id > 255 || sps_id > 31) return CODEC_ERR_BITSTREAM;
  pps.seq_parameter_set_id = static_cast<uint8_t>(sps_id);
  pps.entropy_coding_mode_flag = bits.ReadFlag();
  pps.bottom_field_pic_order_in_frame_present_flag = bits.ReadFlag();
  if (bits.ReadUe() != 0) return CODEC_ERR_UNSUPPORTED;  // slice groups
  for (uint8_t& active : pps.num_ref_idx_default_active) {
    const uint32_t minus1 = bits.ReadUe();
    if (minus1 > 31) return CODEC_ERR_BITSTREAM;
    active = static_cast<uint8_t>(minus1 + 1);
  }
  pps.weighted_pred_flag = bits.ReadFlag();
  pps.weighted_bipred_idc = static_cast<uint8_t>(bits.ReadBits(2));
  const int32_t pic_init_qp_minus26 = bits.ReadSe();
  bits.ReadSe();  // pic_init_qs_minus26: no SP slices here
  const int32_t chroma_offset = bits.ReadSe();
  pps.deblocking_filter_control_present_flag = bits.ReadFlag();
  pps.constrained_intra_pred_flag = bits.ReadFlag();
  pps.redundant_pic_cnt_present_flag = bits.ReadFlag();
  int32_t second_chroma_offset = chroma_offset;
  if (bits.MoreData()) {
    pps.transform_8x8_mode_flag = bits.ReadFlag();
    pps.pic_scaling_matrix_present_flag = bits.ReadFlag();
    if (pps.pic_scaling_matrix_present_flag) {
      ReadScalingLists(bits, pps.transform_8x8_mode_flag ? 8 : 6, pps.scaling);
    }
    second_chroma_offset = bits.ReadSe();
  }
  if (pic_init_qp_minus26 < -26 || pic_init_qp_minus26 > 25 || chroma_offset < -12 || chroma_offset > 12 ||
      second_chroma_offset < -12 || second_chroma_offset > 12) {
    return CODEC_ERR_BITSTREAM;
  }
  pps.pic_init_qp = static_cast<int8_t>(pic_init_qp_minus26 + 26);
  pps.chroma_qp_index_offset = static_cast<int8_t>(chroma_offset);
  pps.second_chroma_qp_index_offset = static_cast<int8_t>(second_chroma_offset);
  return CODEC_OK;
}

void AVCDEC_update_handle_sps(AvcBitReader& bits, AvcParamSets& sets) {
  AvcSps sps;
  uint32_t id = 0;
  if (AVCDEC_ReadSps(bits, sps, id) != CODEC_OK) sps = {};
  // Cameras repeat their sets before every key frame; only a real change costs anything.
  if (id >= sets.sps.size() || sps == sets.sps[id]) return;
  sets.sps[id] = sps;
  ++sets.revision;
}

void AVCDEC_update_handle_pps(AvcBitReader& bits, AvcParamSets& sets) {
  AvcPps pps;
  uint32_t id = 0;
  if (AVCDEC_ReadPps(bits, pps, id) != CODEC_OK) pps = {};
  if (id >= sets.pps.size() || pps == sets.pps[id]) return;
  sets.pps[id] = pps;
  ++sets.revision;
}

void AVCDEC_MakeLevelScale(const AvcSps& sps, const AvcPps& pps, AvcLevelScale& scale) {
  AvcScalingLists lists = Defaults();
  if (sps.seq_scaling_matrix_present_flag) {
    AvcScalingLists own = sps.scaling;
    Complete(own, lists);
    lists = own;
  }
  if (pps.pic_scaling_matrix_present_flag) {
    AvcScalingLists own = pps.scaling;
    Complete(own, lists);
    lists = own;
  }

  // normAdjust4x4 and normAdjust8x8 (clause 8.5.9) by the kind of place.
  constexpr uint8_t kNorm4x4[6][3] = {{10, 16, 13}, {11, 18, 14}, {13, 20, 16},
                                      {14, 23, 18}, {16, 25, 20}, {18, 29, 23}};
  constexpr uint8_t kNorm8x8[6][6] = {{20, 18, 32, 19, 25, 24}, {22, 19, 35, 21, 28, 26}, {26, 23, 42, 24, 33, 31},
                                      {28, 25, 45, 26, 35, 33}, {32, 28, 51, 30, 40, 38}, {36, 32, 58, 34, 46, 43}};
  for (int m = 0; m < 6; ++m) {
    for (int i = 0; i < 16; ++i) {
      const int odd = (i & 1) + (i >> 2 & 1);
      const int norm = kNorm4x4[m][odd == 0 ? 0 : odd == 2 ? 1 : 2];
      for (int list = 0; list < 6; ++list) scale.scale4x4[list][m][i] = lists.list4x4[list][i] * norm;
    }
    for (int i = 0; i < 64; ++i) {
      const int x = i >> 3;
      const int y = i & 7;
      const int kind = x % 4 == 0 && y % 4 == 0                                   ? 0
                       : x % 2 == 1 && y % 2 == 1                                 ? 1
                       : x % 4 == 2 && y % 4 == 2                                 ? 2
                       : (x % 4 == 0 && y % 2 == 1) || (x % 2 == 1 && y % 4 == 0) ? 3
                       : (x % 4 == 0 && y % 4 == 2) || (x % 4 == 2 && y % 4 == 0) ? 4
                                                                                  : 5;
      for (int list = 0; list < 2; ++list) scale.scale8x8[list][m][i] = lists.list8x8[list][i] * kNorm8x8[m][kind];
    }
  }
}

}  // namespace tessel
