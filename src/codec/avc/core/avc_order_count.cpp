#include <algorithm>

#include "codec/avc/core/avc_dpb.h"

namespace tessel {
namespace {

// Sums wrap instead of overflowing: hostile streams get any order they like.
int32_t Add(int64_t a, int64_t b) { return static_cast<int32_t>(a + b); }

int32_t FrameNumOffset(const AvcSequence& s, const AvcSps& sps, const AvcSliceHeader& h) {
  if (h.idr) return 0;
  const bool wrapped = s.prev_frame_num > static_cast<int32_t>(h.frame_num);
  return Add(s.prev_frame_num_offset, wrapped ? 1 << sps.log2_max_frame_num : 0);
}

// Clause 8.2.1.1.
void DecodeType0(AvcSequence& s, const AvcSps& sps, const AvcSliceHeader& h, int32_t poc[2]) {
  if (h.idr) s.prev_poc_msb = s.prev_poc_lsb = 0;
  const int32_t max_lsb = 1 << sps.log2_max_pic_order_cnt_lsb;
  const int32_t lsb = static_cast<int32_t>(h.pic_order_cnt_lsb);
  int32_t msb = s.prev_poc_msb;
  if (lsb < s.prev_poc_lsb && s.prev_poc_lsb - lsb >= max_lsb / 2) {
    msb = Add(msb, max_lsb);
  } else if (lsb > s.prev_poc_lsb && lsb - s.prev_poc_lsb > max_lsb / 2) {
    msb = Add(msb, -max_lsb);
  }
  poc[0] = Add(msb, lsb);
  poc[1] = Add(poc[0], h.delta_pic_order_cnt_bottom);
  if (h.nal_ref_idc != 0) {
    s.prev_poc_msb = msb;
    s.prev_poc_lsb = lsb;
  }
}

// Clause 8.2.1.2.
void DecodeType1(int32_t frame_num_offset, const AvcSps& sps, const AvcSliceHeader& h, int32_t poc[2]) {
  const int cycle = sps.num_ref_frames_in_pic_order_cnt_cycle;
  int64_t abs_frame_num = cycle != 0 ? int64_t{frame_num_offset} + h.frame_num : 0;
  if (h.nal_ref_idc == 0 && abs_frame_num > 0) --abs_frame_num;
  int64_t expected = 0;
  if (abs_frame_num > 0) {
    int64_t per_cycle = 0;
    for (int i = 0; i < cycle; ++i) per_cycle += sps.offset_for_ref_frame[i];
    expected = (abs_frame_num - 1) / cycle * per_cycle;
    for (int i = 0; i <= (abs_frame_num - 1) % cycle; ++i) expected += sps.offset_for_ref_frame[i];
  }
  if (h.nal_ref_idc == 0) expected += sps.offset_for_non_ref_pic;
  poc[0] = Add(expected, h.delta_pic_order_cnt[0]);
  poc[1] = Add(int64_t{poc[0]} + sps.offset_for_top_to_bottom_field, h.delta_pic_order_cnt[1]);
}

}  // namespace

void AVCDEC_decode_poc(AvcSequence& s, const AvcSps& sps, const AvcSliceHeader& h, AvcCurrent& current) {
  int32_t poc[2];
  const int32_t offset = FrameNumOffset(s, sps, h);
  if (sps.pic_order_cnt_type == 0) {
    DecodeType0(s, sps, h, poc);
  } else if (sps.pic_order_cnt_type == 1) {
    DecodeType1(offset, sps, h, poc);
  } else {
    poc[0] = poc[1] = h.idr ? 0 : Add(2 * (int64_t{offset} + h.frame_num), h.nal_ref_idc == 0 ? -1 : 0);
  }
  s.prev_frame_num = static_cast<int32_t>(h.frame_num);
  s.prev_frame_num_offset = offset;
  if (current.structure & kAvcTop) current.poc[0] = poc[0];
  if (current.structure & kAvcBottom) current.poc[1] = poc[1];
}

}  // namespace tessel
