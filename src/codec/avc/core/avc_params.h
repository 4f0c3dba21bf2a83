// Sequence and picture parameter sets (clauses 7.3.2.1, 7.3.2.2, 8.5.9).
#pragma once

#include <array>
#include <cstdint>

#include "codec/avc/core/avc_bits.h"
#include "codec/common/video_dec.h"

namespace tessel {

// The largest picture of any level (6.2), and a side that keeps every size and offset small.
inline constexpr uint32_t kAvcMaxMbs = 139264;
inline constexpr uint32_t kAvcMaxSide = 16384;
inline constexpr int kAvcMaxRefFrames = 32;

// Matrices are stored column by column, as coefficient blocks are: column x, row y at 4 * x + y (8 * x + y).
struct AvcScalingLists {
  uint8_t list4x4[6][16];  // Intra Y, Cb, Cr, Inter Y, Cb, Cr
  uint8_t list8x8[2][64];  // Intra Y, Inter Y
  uint8_t present;         // bit i: list i (4x4, then 8x8) came with the set and does not fall back
  bool operator==(const AvcScalingLists&) const = default;
};

struct AvcSps {
  bool received = false;
  uint8_t profile_idc = 0;
  uint8_t level_idc = 0;
  bool seq_scaling_matrix_present_flag = false;
  uint8_t log2_max_frame_num = 0;
  uint8_t pic_order_cnt_type = 0;
  uint8_t log2_max_pic_order_cnt_lsb = 0;
  bool delta_pic_order_always_zero_flag = false;
  uint8_t num_ref_frames_in_pic_order_cnt_cycle = 0;
  uint8_t max_num_ref_frames = 0;
  bool gaps_in_frame_num_value_allowed_flag = false;
  bool frame_mbs_only_flag = false;
  bool direct_8x8_inference_flag = false;
  bool frame_cropping_flag = false;
  bool video_full_range_flag = false;
  int32_t offset_for_non_ref_pic = 0;
  int32_t offset_for_top_to_bottom_field = 0;
  int32_t offset_for_ref_frame[255] = {};
  uint32_t pic_width_in_mbs = 0;
  uint32_t frame_height_in_mbs = 0;
  uint32_t crop_left = 0;  // luma samples
  uint32_t crop_right = 0;
  uint32_t crop_top = 0;
  uint32_t crop_bottom = 0;
  AvcScalingLists scaling = {};
  bool operator==(const AvcSps&) const = default;
};

struct AvcPps {
  bool received = false;
  uint8_t seq_parameter_set_id = 0;
  bool entropy_coding_mode_flag = false;
  bool bottom_field_pic_order_in_frame_present_flag = false;
  bool weighted_pred_flag = false;
  uint8_t weighted_bipred_idc = 0;
  bool deblocking_filter_control_present_flag = false;
  bool constrained_intra_pred_flag = false;
  bool redundant_pic_cnt_present_flag = false;
  bool transform_8x8_mode_flag = false;
  bool pic_scaling_matrix_present_flag = false;
  uint8_t num_ref_idx_default_active[2] = {0, 0};
  int8_t pic_init_qp = 0;
  int8_t chroma_qp_index_offset = 0;
  int8_t second_chroma_qp_index_offset = 0;
  AvcScalingLists scaling = {};
  bool operator==(const AvcPps&) const = default;
};

struct AvcParamSets {
  std::array<AvcSps, 32> sps;
  std::array<AvcPps, 256> pps;
  uint32_t revision = 1;  // another number for every change
};

// Reads a set behind its NAL header byte. CODEC_ERR_BITSTREAM for values out of range, CODEC_ERR_UNSUPPORTED for a
// feature that this decoder does not have. `id` receives the set's id.
CodecResult AVCDEC_ReadSps(AvcBitReader& bits, AvcSps& sps, uint32_t& id);
CodecResult AVCDEC_ReadPps(AvcBitReader& bits, AvcPps& pps, uint32_t& id);
// The same, stored. A set that cannot be used takes its place as well: the slices that name it are refused.
void AVCDEC_update_handle_sps(AvcBitReader& bits, AvcParamSets& sets);
void AVCDEC_update_handle_pps(AvcBitReader& bits, AvcParamSets& sets);

// LevelScale4x4 and LevelScale8x8 of clause 8.5.9, by list, QP modulo 6 and place (column by column).
struct AvcLevelScale {
  int32_t scale4x4[6][6][16];
  int32_t scale8x8[2][6][64];
};
// From the lists of both sets, with their fall-back rules.
void AVCDEC_MakeLevelScale(const AvcSps& sps, const AvcPps& pps, AvcLevelScale& scale);

}  // namespace tessel
