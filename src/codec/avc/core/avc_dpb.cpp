#include "codec/avc/core/avc_dpb.h"

#include <algorithm>

namespace tessel {
namespace {

// Marking of one picture, with the numbers as they are seen from it (clause 8.2.4.1).
class Marking {
 public:
  Marking(AvcDpb& dpb, const AvcSps& sps, const AvcSliceHeader& header, const AvcCurrent& current)
      : dpb_(dpb),
        max_frame_num_(1 << sps.log2_max_frame_num),
        capacity_(std::max<int>(sps.max_num_ref_frames, 1)),
        frame_num_(static_cast<int32_t>(header.frame_num)),
        current_(current) {}

  int32_t FrameNumWrap(const AvcDpbFrame& frame) const {
    return frame.frame_num > frame_num_ ? frame.frame_num - max_frame_num_ : frame.frame_num;
  }

  // Fields that `number`, a picture or long-term picture number, names: all of a frame, or one.
  uint8_t Fields(int32_t number) const {
    if (current_.structure == kAvcFrame) return kAvcFrame;
    return number & 1 ? current_.structure : kAvcFrame - current_.structure;
  }
  int32_t FrameOf(int32_t number) const { return current_.structure == kAvcFrame ? number : number >> 1; }

  AvcDpbFrame* FindShortTerm(int32_t pic_num) {
    for (int i = 0; i < dpb_.count; ++i) {
      AvcDpbFrame& frame = dpb_.frames[i];
      if ((frame.short_term & Fields(pic_num)) && FrameNumWrap(frame) == FrameOf(pic_num)) return &frame;
    }
    return nullptr;
  }
  AvcDpbFrame* FindLongTerm(int32_t frame_idx) {
    for (int i = 0; i < dpb_.count; ++i) {
      if (dpb_.frames[i].long_term && dpb_.frames[i].long_term_frame_idx == frame_idx) return &dpb_.frames[i];
    }
    return nullptr;
  }

  // Operation 1.
  void UnmarkShortTerm(int32_t pic_num) {
    if (AvcDpbFrame* frame = FindShortTerm(pic_num)) frame->short_term &= ~Fields(pic_num);
  }
  // Operation 2.
  void UnmarkLongTerm(int32_t long_term_pic_num) {
    if (AvcDpbFrame* frame = FindLongTerm(FrameOf(long_term_pic_num))) frame->long_term &= ~Fields(long_term_pic_num);
  }
  // Operation 3.
  void MakeLongTerm(int32_t pic_num, int32_t frame_idx) {
    AvcDpbFrame* const frame = FindShortTerm(pic_num);
    TakeIndex(frame_idx, frame);
    if (frame == nullptr) return;
    const uint8_t fields = frame->short_term & Fields(pic_num);
    frame->short_term &= ~fields;
    frame->long_term |= fields;
    frame->long_term_frame_idx = frame_idx;
  }
  // Operation 4.
  void LimitLongTerm(int32_t max_frame_idx_plus1) {
    for (int i = 0; i < dpb_.count; ++i) {
      if (dpb_.frames[i].long_term_frame_idx >= max_frame_idx_plus1) dpb_.frames[i].long_term = 0;
    }
  }
  // The index belongs to `keeper` alone.
  void TakeIndex(int32_t frame_idx, const AvcDpbFrame* keeper) {
    AvcDpbFrame* const holder = FindLongTerm(frame_idx);
    if (holder != nullptr && holder != keeper) holder->long_term = 0;
  }

  void Sweep() {
    int kept = 0;
    for (int i = 0; i < dpb_.count; ++i) {
      if (dpb_.frames[i].short_term | dpb_.frames[i].long_term) dpb_.frames[kept++] = dpb_.frames[i];
    }
    dpb_.count = kept;
  }

  // Makes room for one more frame: the oldest short-term one goes, without such the long-term one of lowest index.
  void SlideWindow() {
    Sweep();
    while (dpb_.count >= capacity_) {
      AvcDpbFrame* oldest = nullptr;
      for (int i = 0; i < dpb_.count; ++i) {
        AvcDpbFrame& frame = dpb_.frames[i];
        if (frame.short_term && (oldest == nullptr || FrameNumWrap(frame) < FrameNumWrap(*oldest))) oldest = &frame;
      }
      for (int i = 0; i < dpb_.count && (oldest == nullptr || !oldest->short_term); ++i) {
        AvcDpbFrame& frame = dpb_.frames[i];
        if (oldest == nullptr || frame.long_term_frame_idx < oldest->long_term_frame_idx) oldest = &frame;
      }
      oldest->short_term = oldest->long_term = 0;
      Sweep();
    }
  }

 private:
  AvcDpb& dpb_;
  int32_t max_frame_num_;
  int capacity_;
  int32_t frame_num_;
  const AvcCurrent& current_;
};

}  // namespace

AvcDpbFrame* AvcDpb::FindStore(int store) {
  for (int i = 0; i < count; ++i) {
    if (frames[i].store == store) return &frames[i];
  }
  return nullptr;
}

uint64_t AvcDpb::Stores() const {
  uint64_t stores = 0;
  for (int i = 0; i < count; ++i) {
    if (frames[i].store >= 0) stores |= uint64_t{1} << frames[i].store;
  }
  return stores;
}

void AVCDEC_fill_frame_num_gap(AvcSequence& s, const AvcSps& sps, const AvcSliceHeader& header) {
  const uint32_t mask = (1u << sps.log2_max_frame_num) - 1;
  AvcSliceHeader missing = {};
  missing.nal_ref_idc = 1;
  for (uint32_t num = (s.prev_ref_frame_num + 1) & mask; num != header.frame_num; num = (num + 1) & mask) {
    missing.frame_num = num;
    AvcCurrent frame;
    if (sps.pic_order_cnt_type != 0) AVCDEC_decode_poc(s, sps, missing, frame);
    Marking(s.dpb, sps, missing, frame).SlideWindow();
    AvcDpbFrame& entry = s.dpb.frames[s.dpb.count++] = {};
    entry.short_term = kAvcFrame;
    entry.frame_num = static_cast<int32_t>(num);
    entry.poc[0] = frame.poc[0];
    entry.poc[1] = frame.poc[1];
    s.prev_ref_frame_num = static_cast<int32_t>(num);
  }
}

bool AVCDEC_execute_mmco(AvcSequence& s, const AvcSps& sps, const AvcSliceHeader& h, AvcCurrent& current) {
  s.started = true;
  if (h.nal_ref_idc == 0) return false;
  s.prev_ref_frame_num = static_cast<int32_t>(h.frame_num);

  // The second field joins the first one if that is a reference.
  const bool second_field = s.dpb.FindStore(current.store) != nullptr;
  if (h.idr && !second_field) s.dpb.count = 0;
  Marking marking(s.dpb, sps, h, current);
  bool restart = false;
  int32_t long_term_frame_idx = h.idr && h.long_term_reference_flag ? 0 : -1;
  int32_t frame_num = static_cast<int32_t>(h.frame_num);
  const int32_t curr_pic_num = current.structure == kAvcFrame ? frame_num : 2 * frame_num + 1;
  for (int i = 0; i < h.marking_command_count; ++i) {
    const AvcMarkingCommand& command = h.marking_commands[i];
    const int32_t pic_num = static_cast<int32_t>(curr_pic_num - int64_t{command.difference_of_pic_nums_minus1} - 1);
    const int32_t long_term = static_cast<int32_t>(std::min<uint32_t>(command.long_term, 1 << 16));
    switch (command.memory_management_control_operation) {
      case 1:
        marking.UnmarkShortTerm(pic_num);
        break;
      case 2:
        marking.UnmarkLongTerm(long_term);
        break;
      case 3:
        marking.MakeLongTerm(pic_num, long_term);
        break;
      case 4:
        marking.LimitLongTerm(long_term);
        break;
      case 5:
        s.dpb.count = 0;
        restart = true;
        break;
      default:
        long_term_frame_idx = long_term;
        break;
    }
  }

  if (restart) {
    // As if the picture had been an IDR picture, with the order of its fields kept.
    const int32_t first = current.structure == kAvcFrame ? std::min(current.poc[0], current.poc[1])
                                                         : current.poc[current.structure == kAvcBottom];
    for (int32_t& poc : current.poc) poc = static_cast<int32_t>(int64_t{poc} - first);
    frame_num = 0;
    s.prev_ref_frame_num = s.prev_frame_num = s.prev_frame_num_offset = 0;
    s.prev_poc_msb = 0;
    s.prev_poc_lsb = current.structure == kAvcBottom ? 0 : current.poc[0];
  }

  if (long_term_frame_idx >= 0) marking.TakeIndex(long_term_frame_idx, s.dpb.FindStore(current.store));
  marking.Sweep();
  AvcDpbFrame* frame = s.dpb.FindStore(current.store);
  if (frame == nullptr) {
    marking.SlideWindow();
    frame = &s.dpb.frames[s.dpb.count++];
    *frame = {};
    frame->store = current.store;
  }
  frame->frame_num = frame_num;
  frame->poc[0] = current.poc[0];
  frame->poc[1] = current.poc[1];
  if (long_term_frame_idx >= 0) {
    frame->long_term |= current.structure;
    frame->long_term_frame_idx = long_term_frame_idx;
  } else {
    frame->short_term |= current.structure;
  }
  return restart;
}

}  // namespace tessel
