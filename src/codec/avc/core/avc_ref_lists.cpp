#include "codec/avc/core/avc_ref_lists.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace tessel {
namespace {

// One place of a list while it is built. No frame: the stream means one that is not there.
struct Pick {
  const AvcDpbFrame* frame = nullptr;
  uint8_t structure = 0;
  bool operator==(const Pick&) const = default;
};

// A list with room for the entry that an insertion pushes out.
struct List {
  Pick picks[2 * kAvcMaxRefFrames + 1];
  int size = 0;
  void Add(Pick pick) { picks[size++] = pick; }
};

class Builder {
 public:
  Builder(const AvcSliceHeader& header, const AvcSps& sps, const AvcDpb& dpb, const AvcCurrent& current)
      : h_(header),
        dpb_(dpb),
        current_(current),
        skip_missing_(sps.pic_order_cnt_type == 0),
        max_frame_num_(1 << sps.log2_max_frame_num) {}

  void Build(List lists[2]) const {
    if (h_.type == kSliceP) {
      BuildInitialP(lists[0]);
    } else {
      BuildInitialB(lists);
    }
    for (int list = 0; list < h_.list_count; ++list) {
      const int count = h_.ref_count[list];
      for (int i = lists[list].size; i < count; ++i) lists[list].picks[i] = {};
      lists[list].size = count;
      AVCDEC_refpic_reordering(list, lists[list]);
    }
  }

  // The latest reference that exists.
  Pick Filler() const {
    for (int i = dpb_.count - 1; i >= 0; --i) {
      const AvcDpbFrame& frame = dpb_.frames[i];
      if (frame.store < 0) continue;
      if (!h_.field_picture) return {&frame, kAvcFrame};
      const bool own_frame = frame.store == current_.store;
      return {&frame, static_cast<uint8_t>(own_frame ? kAvcFrame - current_.structure : current_.structure)};
    }
    return {};
  }

 private:
  int32_t FrameNumWrap(const AvcDpbFrame& frame) const {
    return frame.frame_num > static_cast<int32_t>(h_.frame_num) ? frame.frame_num - max_frame_num_ : frame.frame_num;
  }

  // A frame list: the frames that `usable` takes, in the order of `key`.
  template <class Usable, class Key>
  int Sorted(const AvcDpbFrame* frames[], Usable usable, Key key) const {
    int count = 0;
    for (int i = 0; i < dpb_.count; ++i) {
      if (usable(dpb_.frames[i])) frames[count++] = &dpb_.frames[i];
    }
    std::stable_sort(frames, frames + count,
                     [&key](const AvcDpbFrame* a, const AvcDpbFrame* b) { return key(*a) < key(*b); });
    return count;
  }

  // Appends a frame list: for a field picture its fields, the parities in turn (clause 8.2.4.2.5).
  void Append(List& list, const AvcDpbFrame* const frames[], int count, uint8_t AvcDpbFrame::*mask) const {
    if (!h_.field_picture) {
      for (int i = 0; i < count; ++i) list.Add({frames[i], kAvcFrame});
      return;
    }
    int next[2] = {0, 0};  // by parity: the current one's, the other
    const uint8_t structure[2] = {current_.structure, static_cast<uint8_t>(kAvcFrame - current_.structure)};
    int parity = 0;
    for (;;) {
      for (int p = 0; p < 2; ++p) {
        while (next[p] < count && !(frames[next[p]]->*mask & structure[p])) ++next[p];
      }
      if (next[0] >= count && next[1] >= count) return;
      if (next[parity] >= count) parity ^= 1;
      list.Add({frames[next[parity]++], structure[parity]});
      // Once one parity has run out, the other goes on alone.
      const int other = parity ^ 1;
      while (next[other] < count && !(frames[next[other]]->*mask & structure[other])) ++next[other];
      if (next[other] < count) parity = other;
    }
  }

  void AppendLongTerm(List& list) const {
    const AvcDpbFrame* frames[kAvcMaxRefFrames + 1];
    const bool fields = h_.field_picture;
    const int count = Sorted(
        frames, [fields](const AvcDpbFrame& f) { return fields ? f.long_term != 0 : f.long_term == kAvcFrame; },
        [](const AvcDpbFrame& f) { return f.long_term_frame_idx; });
    Append(list, frames, count, &AvcDpbFrame::long_term);
  }

  void BuildInitialP(List& list) const {
    const AvcDpbFrame* frames[kAvcMaxRefFrames + 1];
    const bool fields = h_.field_picture;
    const int count = Sorted(
        frames, [fields](const AvcDpbFrame& f) { return fields ? f.short_term != 0 : f.short_term == kAvcFrame; },
        [this](const AvcDpbFrame& f) { return -FrameNumWrap(f); });
    Append(list, frames, count, &AvcDpbFrame::short_term);
    AppendLongTerm(list);
  }

  void BuildInitialB(List lists[2]) const {
    const bool fields = h_.field_picture;
    const int64_t now =
        fields ? current_.poc[current_.structure == kAvcBottom] : std::min(current_.poc[0], current_.poc[1]);
    // Of the frame whose second field this is, only the first has an order count.
    const auto poc = [this](const AvcDpbFrame& f) -> int64_t {
      return f.store == current_.store ? f.Poc(kAvcFrame - current_.structure) : f.Poc(kAvcFrame);
    };
    const auto usable = [this, fields](const AvcDpbFrame& f) {
      return (fields ? f.short_term != 0 : f.short_term == kAvcFrame) && !(skip_missing_ && f.store < 0);
    };
    const auto before = [&](const AvcDpbFrame& f) { return fields ? poc(f) <= now : poc(f) < now; };
    const AvcDpbFrame* past[kAvcMaxRefFrames + 1];
    const AvcDpbFrame* future[kAvcMaxRefFrames + 1];
    const int past_count = Sorted(
        past, [&](const AvcDpbFrame& f) { return usable(f) && before(f); },
        [&](const AvcDpbFrame& f) { return -poc(f); });
    const int future_count = Sorted(
        future, [&](const AvcDpbFrame& f) { return usable(f) && !before(f); },
        [&](const AvcDpbFrame& f) { return poc(f); });
    for (int list = 0; list < 2; ++list) {
      const AvcDpbFrame* frames[kAvcMaxRefFrames + 1];
      const AvcDpbFrame** const end =
          std::copy_n(list == 0 ? past : future, list == 0 ? past_count : future_count, frames);
      std::copy_n(list == 0 ? future : past, list == 0 ? future_count : past_count, end);
      Append(lists[list], frames, past_count + future_count, &AvcDpbFrame::short_term);
      AppendLongTerm(lists[list]);
    }
    if (lists[1].size > 1 && std::equal(lists[0].picks, lists[0].picks + lists[0].size, lists[1].picks)) {
      std::swap(lists[1].picks[0], lists[1].picks[1]);
    }
  }

  // Clause 8.2.4.3.
  void AVCDEC_refpic_reordering(int list_index, List& list) const {
    const int32_t max_pic_num = max_frame_num_ << h_.field_picture;
    const int32_t curr_pic_num = static_cast<int32_t>(h_.frame_num << h_.field_picture | h_.field_picture);
    int32_t predicted = curr_pic_num;
    for (int i = 0; i < h_.list_command_count[list_index]; ++i) {
      const AvcListCommand command = h_.list_commands[list_index][i];
      Pick pick;
      if (command.modification_of_pic_nums_idc == 2) {
        pick = Find(command.value, &AvcDpbFrame::long_term, [](const AvcDpbFrame& f) { return f.long_term_frame_idx; });
      } else {
        const int64_t difference = int64_t{command.value} + 1;
        const int64_t number = predicted + (command.modification_of_pic_nums_idc == 0 ? -difference : difference);
        predicted = static_cast<int32_t>(number & (max_pic_num - 1));
        const int32_t pic_num = predicted > curr_pic_num ? predicted - max_pic_num : predicted;
        pick = Find(pic_num, &AvcDpbFrame::short_term, [this](const AvcDpbFrame& f) { return FrameNumWrap(f); });
      }
      Insert(list, i, pick);
    }
  }

  template <class Number>
  Pick Find(int64_t pic_num, uint8_t AvcDpbFrame::*mask, Number number) const {
    uint8_t structure = kAvcFrame;
    if (h_.field_picture)
      structure = pic_num & 1 ? current_.structure : static_cast<uint8_t>(kAvcFrame - current_.structure);
    for (int i = 0; i < dpb_.count; ++i) {
      const AvcDpbFrame& frame = dpb_.frames[i];
      if ((frame.*mask & structure) == structure && number(frame) == pic_num >> h_.field_picture)
        return {&frame, structure};
    }
    return {};
  }

  // Puts `pick` at `at`; its other occurrence behind it, or the last entry, drops out.
  static void Insert(List& list, int at, Pick pick) {
    int to = at;
    while (to < list.size - 1 && (pick.frame == nullptr || !(list.picks[to] == pick))) ++to;
    std::move_backward(list.picks + at, list.picks + to, list.picks + to + 1);
    list.picks[at] = pick;
  }

  const AvcSliceHeader& h_;
  const AvcDpb& dpb_;
  const AvcCurrent& current_;
  bool skip_missing_;  // frames that never were have no order count
  int32_t max_frame_num_;
};

AvcRefEntry MakeEntry(const AvcDecContext& c, const Pick& pick, const AvcCurrent& current, const AvcPicture* stores) {
  const AvcPicture& picture = stores[pick.frame->store];
  const bool bottom = pick.structure == kAvcBottom;
  const ptrdiff_t frame_step = c.slice.field_picture ? c.row_step / 2 : c.row_step;
  AvcRefEntry entry;
  entry.luma = picture.luma + (bottom ? frame_step : 0);
  entry.chroma = picture.chroma + (bottom ? frame_step : 0);
  entry.col = picture.col + (bottom ? c.mb_width * c.mb_height : 0);
  // A second field refers to the first one, which this thread has decoded.
  if (pick.frame->store != current.store) entry.progress = &picture.progress[bottom];
  entry.poc = pick.frame->Poc(pick.structure);
  entry.ref_id = static_cast<int8_t>(2 * pick.frame->store + bottom);
  entry.structure = pick.structure;
  entry.long_term = (pick.frame->long_term & pick.structure) != 0;
  return entry;
}

// DistScaleFactor of clause 8.4.1.2.3, or kAvcNoScale.
int DistScaleFactor(int32_t poc, const AvcRefEntry& ref0, const AvcRefEntry& ref1) {
  const auto difference = [](int32_t a, int32_t b) {
    return static_cast<int>(std::clamp<int64_t>(int64_t{a} - b, -128, 127));
  };
  const int td = difference(ref1.poc, ref0.poc);
  if (td == 0 || ref0.long_term) return kAvcNoScale;
  const int tb = difference(poc, ref0.poc);
  const int tx = (16384 + std::abs(td / 2)) / td;
  return std::clamp((tb * tx + 32) >> 6, -1024, 1023);
}

void PrepareTemporalDirect(AvcSlice& slice) {
  std::memset(slice.id_to_list0, 0, sizeof slice.id_to_list0);
  for (int i = slice.ref_count[0] - 1; i >= 0; --i) {
    slice.id_to_list0[slice.refs[0][i].ref_id] = static_cast<uint8_t>(i);
    slice.dist_scale_factor[i] = static_cast<int16_t>(DistScaleFactor(slice.poc, slice.refs[0][i], slice.refs[1][0]));
  }
}

void PrepareImplicitWeights(AvcSlice& slice) {
  for (int i = 0; i < slice.ref_count[0]; ++i) {
    for (int j = 0; j < slice.ref_count[1]; ++j) {
      const int scale = slice.refs[1][j].long_term ? int{kAvcNoScale}
                                                   : DistScaleFactor(slice.poc, slice.refs[0][i], slice.refs[1][j]);
      const int w1 = scale >> 2;
      slice.implicit_w1[i][j] = static_cast<int16_t>(scale == kAvcNoScale || w1 < -64 || w1 > 128 ? 32 : w1);
    }
  }
}

}  // namespace

bool AVCDEC_BuildRefLists(AvcDecContext& c, const AvcSps& sps, const AvcDpb& dpb, const AvcCurrent& current,
                          const AvcPicture* stores) {
  AvcSlice& slice = c.slice;
  if (slice.list_count == 0) return true;
  const Builder builder(slice, sps, dpb, current);
  List lists[2];
  builder.Build(lists);
  const Pick filler = builder.Filler();
  if (filler.frame == nullptr) return false;
  for (int list = 0; list < slice.list_count; ++list) {
    slice.ref_ids[list][0] = -1;
    for (int i = 0; i < slice.ref_count[list]; ++i) {
      const Pick& pick = lists[list].picks[i];
      const bool exists = pick.frame != nullptr && pick.frame->store >= 0;
      slice.refs[list][i] = MakeEntry(c, exists ? pick : filler, current, stores);
      slice.ref_ids[list][i + 1] = slice.refs[list][i].ref_id;
    }
  }
  if (slice.type == kSliceB) {
    if (!slice.direct_spatial_mv_pred_flag) PrepareTemporalDirect(slice);
    if (slice.implicit_weights) PrepareImplicitWeights(slice);
  }
  return true;
}

}  // namespace tessel
