// Picture order counts (H.264 8.2.1). They are computed in 64 bits and then truncated, so a malicious stream can cause
// a wrong order, but no overflow.
#include "codec/avc/core/avc_dpb.h"

namespace tessel {
namespace {

struct FieldCounts {
  int64_t top, bottom;
};

// Computes the counts for pic_order_cnt_type 0 (clause 8.2.1.1).
FieldCounts DecodeType0(AvcSequence& s, const AvcSliceHeader& h) {
  if (h.idr_flag) s.prev_poc_msb = s.prev_poc_lsb = 0;
  const int32_t max_lsb = 1 << h.active_sps->log2_max_pic_order_cnt_lsb;
  const int64_t step = int64_t{h.pic_order_cnt_lsb} - s.prev_poc_lsb;
  int64_t msb = s.prev_poc_msb;
  if (step <= -max_lsb / 2) msb += max_lsb;
  if (step > max_lsb / 2) msb -= max_lsb;
  if (h.nal_ref_idc != 0) {
    s.prev_poc_msb = static_cast<int32_t>(msb);
    s.prev_poc_lsb = h.pic_order_cnt_lsb;
  }
  const int64_t top = msb + h.pic_order_cnt_lsb;
  return {top, top + h.delta_pic_order_cnt_bottom};
}

// Computes the counts for pic_order_cnt_type 1 (clause 8.2.1.2).
FieldCounts DecodeType1(int64_t abs_frame_num, const AvcSliceHeader& h) {
  const AvcSps& sps = *h.active_sps;
  const int cycle = sps.num_ref_frames_in_pic_order_cnt_cycle;
  if (h.nal_ref_idc == 0) --abs_frame_num;
  int64_t expected = h.nal_ref_idc == 0 ? sps.offset_for_non_ref_pic : 0;
  for (int i = 0; i < cycle && i < abs_frame_num; ++i) {
    const int64_t times = (abs_frame_num - 1 - i) / cycle + 1;  // how many times this offset must be added
    expected += times * sps.offset_for_ref_frame[i];
  }
  const int64_t top = expected + h.delta_pic_order_cnt[0];
  return {top, top + sps.offset_for_top_to_bottom_field + h.delta_pic_order_cnt[1]};
}

// Computes the counts for pic_order_cnt_type 2 (clause 8.2.1.3).
FieldCounts DecodeType2(int64_t abs_frame_num, const AvcSliceHeader& h) {
  const int64_t count = 2 * abs_frame_num - (h.nal_ref_idc == 0);
  return {count, count};
}

}  // namespace

void AVCDEC_decode_poc(AvcSequence& s, const AvcSliceHeader& h, AvcDpbFrame& current) {
  const AvcSps& sps = *h.active_sps;
  const int64_t wrap = s.prev_frame_num > h.frame_num ? sps.MaxFrameNum() : 0;
  s.prev_frame_num_offset = h.idr_flag ? 0 : static_cast<int32_t>(s.prev_frame_num_offset + wrap);
  s.prev_frame_num = h.frame_num;
  const int64_t abs_frame_num = int64_t{s.prev_frame_num_offset} + h.frame_num;

  const FieldCounts counts = sps.pic_order_cnt_type == 0   ? DecodeType0(s, h)
                             : sps.pic_order_cnt_type == 1 ? DecodeType1(abs_frame_num, h)
                                                           : DecodeType2(abs_frame_num, h);
  if (h.structure & kAvcTop) current.poc[0] = static_cast<int32_t>(counts.top);
  if (h.structure & kAvcBottom) current.poc[1] = static_cast<int32_t>(counts.bottom);
  current.fields |= h.structure;
}

}  // namespace tessel
