#include "codec/avc/core/avc_slice_header.h"

namespace tessel {
namespace {

constexpr int kMaxLog2WeightDenom = 7;
constexpr int kMaxCabacInitIdc = 2;
constexpr int kMaxFilterOffsetDiv2 = 6;
constexpr int kBipredExplicit = 1, kBipredImplicit = 2;  // weighted_bipred_idc; 3 is reserved and treated like 0

// Reads an unsigned Exp-Golomb code. Returns false if the value is above `max`.
template <class T>
bool ReadUe(AvcBitReader& bits, int32_t max, T& value) {
  const uint32_t code = AVCDEC_ReadUe(bits);
  if (code > static_cast<uint32_t>(max)) return false;
  value = static_cast<T>(code);
  return true;
}
// Reads a signed Exp-Golomb code. Returns false if the value is not between `min` and `max`.
template <class T>
bool ReadSe(AvcBitReader& bits, int32_t min, int32_t max, T& value) {
  const int32_t code = AVCDEC_ReadSe(bits);
  if (code < min || code > max) return false;
  value = static_cast<T>(code);
  return true;
}

// Reads the elements from frame_num through redundant_pic_cnt, which identify the picture that the slice belongs to.
bool ReadPictureIdentity(AvcBitReader& bits, AvcSliceHeader& h) {
  const AvcSps& sps = *h.active_sps;
  h.frame_num = static_cast<int32_t>(AVCDEC_ReadBits(bits, sps.log2_max_frame_num));
  const bool field = sps.interlaced && AVCDEC_ReadFlag(bits);
  if (field) h.structure = AVCDEC_ReadFlag(bits) ? kAvcBottom : kAvcTop;
  if (h.first_mb_in_slice >= sps.width * sps.height / 256 >> h.field_picture()) return false;
  if (h.idr_flag) {
    if (h.frame_num != 0) return false;
    AVCDEC_ReadUe(bits);  // idr_pic_id
  }
  const bool bottom_order = h.active_pps->bottom_field_pic_order_in_frame_present_flag && !h.field_picture();
  if (sps.pic_order_cnt_type == 0) {
    h.pic_order_cnt_lsb = static_cast<int32_t>(AVCDEC_ReadBits(bits, sps.log2_max_pic_order_cnt_lsb));
    if (bottom_order) h.delta_pic_order_cnt_bottom = AVCDEC_ReadSe(bits);
  } else if (sps.pic_order_cnt_type == 1 && !sps.delta_pic_order_always_zero_flag) {
    h.delta_pic_order_cnt[0] = AVCDEC_ReadSe(bits);
    if (bottom_order) h.delta_pic_order_cnt[1] = AVCDEC_ReadSe(bits);
  }
  if (h.active_pps->redundant_pic_cnt_present_flag) h.redundant_pic_cnt = AVCDEC_ReadUe(bits);
  return true;
}

bool ReadRefCounts(AvcBitReader& bits, AvcSliceHeader& h) {
  const bool override = h.slice_type != kSliceI && AVCDEC_ReadFlag(bits);
  for (int list = 0; list < h.list_count; ++list) {
    int minus1 = h.active_pps->num_ref_idx_default_active[list] - 1;
    if (override && !ReadUe(bits, kAvcMaxRefs - 1, minus1)) return false;
    h.ref_count[list] = static_cast<uint8_t>(minus1 + 1);
  }
  return true;
}

// Reads ref_pic_list_modification().
bool ReadListCommands(AvcBitReader& bits, AvcSliceHeader& h) {
  for (int list = 0; list < h.list_count; ++list) {
    if (!AVCDEC_ReadFlag(bits)) continue;
    for (AvcListCommand command;;) {
      if (!ReadUe(bits, AvcListCommand::kEnd, command.modification_of_pic_nums_idc)) return false;
      if (command.modification_of_pic_nums_idc == AvcListCommand::kEnd) break;
      if (!ReadUe(bits, h.MaxPicNum() - 1, command.value) || !h.list_commands[list].Add(command)) return false;
    }
    if (h.list_commands[list].count > h.ref_count[list]) return false;
  }
  return true;
}

// Reads a flag and, if it is set, the weights and offsets of planes `first` to `last`.
bool ReadWeights(AvcBitReader& bits, int first, int last, int log2_denom, AvcRefWeights& weights) {
  const bool present = AVCDEC_ReadFlag(bits);
  weights.present |= present;
  for (int plane = first; plane <= last; ++plane) {
    weights.weight[plane] = static_cast<int16_t>(1 << log2_denom);
    if (!present) continue;
    if (!ReadSe(bits, INT8_MIN, INT8_MAX, weights.weight[plane])) return false;
    if (!ReadSe(bits, INT8_MIN, INT8_MAX, weights.offset[plane])) return false;
  }
  return true;
}

bool AVCDEC_read_pred_weight_table(AvcBitReader& bits, AvcSliceHeader& h) {
  if (!ReadUe(bits, kMaxLog2WeightDenom, h.luma_log2_weight_denom)) return false;
  if (!ReadUe(bits, kMaxLog2WeightDenom, h.chroma_log2_weight_denom)) return false;
  for (int list = 0; list < h.list_count; ++list) {
    for (AvcRefWeights& weights : std::span(h.pred_weights[list], h.ref_count[list])) {
      if (!ReadWeights(bits, 0, 0, h.luma_log2_weight_denom, weights)) return false;
      if (!ReadWeights(bits, 1, 2, h.chroma_log2_weight_denom, weights)) return false;
    }
  }
  return true;
}

AvcWeighting WeightingOf(const AvcPps& pps, AvcSliceType type) {
  if (type == kSliceP && pps.weighted_pred_flag) return AvcWeighting::kExplicit;
  if (type == kSliceB && pps.weighted_bipred_idc == kBipredExplicit) return AvcWeighting::kExplicit;
  if (type == kSliceB && pps.weighted_bipred_idc == kBipredImplicit) return AvcWeighting::kImplicit;
  return AvcWeighting::kNone;
}

// Reads dec_ref_pic_marking().
bool ReadMarking(AvcBitReader& bits, AvcSliceHeader& h) {
  using enum AvcMarkingCommand::Operation;
  if (h.idr_flag) {
    AVCDEC_SkipBits(bits, 1);  // no_output_of_prior_pics_flag; no effect, since pictures are output without delay
    if (AVCDEC_ReadFlag(bits)) h.marking.Add({kMarkCurrentLongTerm, 0, 0});
    return true;
  }
  if (!AVCDEC_ReadFlag(bits)) return true;  // without commands, the sliding window applies
  for (;;) {
    AvcMarkingCommand command = {};
    if (!ReadUe(bits, kMarkCurrentLongTerm, command.operation)) return false;
    if (command.operation == kEnd) return true;
    if (command.operation == kUnmarkShortTerm || command.operation == kMakeLongTerm) {
      command.difference_of_pic_nums_minus1 = AVCDEC_ReadUe(bits);
    }
    const bool names_long_term = command.operation != kUnmarkShortTerm && command.operation != kUnmarkAll;
    if (names_long_term && !ReadUe(bits, kAvcMaxRefFrames - 1, command.long_term)) return false;
    if (!h.marking.Add(command)) return false;
  }
}

bool ReadDeblocking(AvcBitReader& bits, AvcSliceHeader& h) {
  if (!ReadUe(bits, kAvcDeblockWithinSlice, h.disable_deblocking_filter_idc)) return false;
  if (h.disable_deblocking_filter_idc == kAvcDeblockNothing) return true;
  for (int8_t* const offset : {&h.filter_offset_a, &h.filter_offset_b}) {
    if (!ReadSe(bits, -kMaxFilterOffsetDiv2, kMaxFilterOffsetDiv2, *offset)) return false;
    *offset *= 2;
  }
  return true;
}

}  // namespace

bool AVCDEC_read_slice_header(AvcBitReader& bits, const AvcNalUnit& unit, const AvcParamSets& sets, AvcSliceHeader& h) {
  h = {};
  h.idr_flag = unit.nal_unit_type == kAvcIdrSlice;
  h.nal_ref_idc = unit.nal_ref_idc;
  if (!ReadUe(bits, kAvcMaxMbs, h.first_mb_in_slice)) return false;
  const std::optional<AvcSliceType> type = AvcSliceTypeOf(AVCDEC_ReadUe(bits));
  if (!type) return false;
  h.slice_type = *type;
  h.list_count = *type == kSliceI ? 0 : *type == kSliceP ? 1 : 2;

  h.active_pps = AVCDEC_find_pps(sets, AVCDEC_ReadUe(bits));
  if (h.active_pps == nullptr) return false;
  const AvcPps& pps = *h.active_pps;
  h.active_sps = AVCDEC_find_sps(sets, pps.seq_parameter_set_id);
  if (h.active_sps == nullptr || !ReadPictureIdentity(bits, h)) return false;

  if (*type == kSliceB) h.direct_spatial_mv_pred_flag = AVCDEC_ReadFlag(bits);
  if (!ReadRefCounts(bits, h) || !ReadListCommands(bits, h)) return false;
  h.weighting = WeightingOf(pps, *type);
  if (h.weighting == AvcWeighting::kExplicit && !AVCDEC_read_pred_weight_table(bits, h)) return false;
  if (h.nal_ref_idc != 0 && !ReadMarking(bits, h)) return false;
  if (pps.entropy_coding_mode_flag && *type != kSliceI && !ReadUe(bits, kMaxCabacInitIdc, h.cabac_init_idc)) {
    return false;
  }
  int slice_qp_delta = 0;
  if (!ReadSe(bits, -pps.pic_init_qp, kAvcMaxQp - pps.pic_init_qp, slice_qp_delta)) return false;
  h.qp = static_cast<uint8_t>(pps.pic_init_qp + slice_qp_delta);
  return !pps.deblocking_filter_control_present_flag || ReadDeblocking(bits, h);
}

}  // namespace tessel
