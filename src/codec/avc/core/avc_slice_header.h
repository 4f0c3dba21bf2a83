// The syntax of a slice header (clause 7.3.3). Reading it changes nothing else: what it asks for is done by whoever
// decodes the slice.
#pragma once

#include <cstdint>

#include "codec/avc/core/avc_params.h"

namespace tessel {

inline constexpr int kAvcMaxRefs = 32;  // entries of one reference list

enum AvcSliceType : uint8_t { kSliceP = 0, kSliceB = 1, kSliceI = 2 };

// One ref_pic_list_modification or memory management command; `idc` 3 or `operation` 0 is never stored.
struct AvcListCommand {
  uint8_t modification_of_pic_nums_idc;
  uint32_t value;  // abs_diff_pic_num_minus1 or long_term_pic_num
};
struct AvcMarkingCommand {
  uint8_t memory_management_control_operation;
  uint32_t difference_of_pic_nums_minus1;  // operations 1, 3
  uint32_t long_term;                      // long_term_pic_num, long_term_frame_idx, max_long_term_frame_idx_plus1
};

// pred_weight_table().
struct AvcWeights {
  int32_t luma_log2_weight_denom = 0;
  int32_t chroma_log2_weight_denom = 0;
  uint32_t present[2] = {0, 0};       // [list] bit i: reference i has weights of its own
  int16_t weight[2][kAvcMaxRefs][3];  // [list][reference index][Y, Cb, Cr]
  int16_t offset[2][kAvcMaxRefs][3];
};

struct AvcSliceHeader {
  bool idr = false;
  uint8_t nal_ref_idc = 0;
  AvcSliceType type = kSliceI;
  uint8_t pic_parameter_set_id = 0;
  uint32_t first_mb_in_slice = 0;
  uint32_t frame_num = 0;
  bool field_picture = false;
  bool bottom_field = false;
  uint32_t idr_pic_id = 0;
  uint32_t pic_order_cnt_lsb = 0;
  int32_t delta_pic_order_cnt_bottom = 0;
  int32_t delta_pic_order_cnt[2] = {0, 0};
  uint32_t redundant_pic_cnt = 0;
  bool direct_spatial_mv_pred_flag = false;
  uint8_t list_count = 0;  // reference lists in use: 0 I, 1 P, 2 B
  uint8_t ref_count[2] = {0, 0};
  uint8_t list_command_count[2] = {0, 0};
  AvcListCommand list_commands[2][kAvcMaxRefs];
  bool explicit_weights = false;  // `weights` were read
  bool implicit_weights = false;
  AvcWeights weights;
  bool long_term_reference_flag = false;
  bool adaptive_ref_pic_marking_mode_flag = false;
  uint8_t marking_command_count = 0;
  AvcMarkingCommand marking_commands[66];
  uint8_t cabac_init_idc = 0;
  uint8_t qp = 0;  // SliceQPY
  uint8_t disable_deblocking_filter_idc = 0;
  int8_t filter_offset_a = 0;
  int8_t filter_offset_b = 0;
};

// `bits` stands behind the NAL header byte and then at the first bit of the slice data.
CodecResult AVCDEC_read_slice_header(AvcBitReader& bits, const AvcParamSets& sets, bool idr, int nal_ref_idc,
                                     AvcSliceHeader& header);

}  // namespace tessel
