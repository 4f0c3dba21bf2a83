#include "codec/mpeg2/mpeg2_prediction.h"

#include <algorithm>

#include "codec/common/rows.h"
#include "codec/mpeg2/mpeg2_kernels.h"

namespace tessel {
namespace {

using Mb = Mpeg2Macroblock;

// The area that one vector predicts: 16 luma samples by `rows`, in a frame or in one of its fields.
struct Area {
  int x;
  int y;
  int rows;
  int stride;     // distance between rows of the frame or field
  int lines;      // number of rows in the frame or field
  int field = 0;  // 1 for the bottom field of a frame picture
};

Area WholeArea(const Mpeg2DecContext& context, const Mb& mb) {
  return {mb.x, mb.y, 16, context.cur_stride, context.cur_lines};
}
Area FieldArea(const Mpeg2DecContext& context, const Mb& mb, int field) {
  return {mb.x, mb.y / 2, 8, 2 * context.cur_stride, context.cur_lines / 2, field};
}
Area HalfArea(const Mpeg2DecContext& context, const Mb& mb, int half) {
  return {mb.x, mb.y + 8 * half, 8, context.cur_stride, context.cur_lines};
}

Mpeg2Vector Clamped(const Mpeg2DecContext& context, const Area& area, Mpeg2Vector v) {
  return {std::clamp(v.x, -2 * area.x, 2 * (context.padded_width - 16 - area.x)),
          std::clamp(v.y, -2 * area.y, 2 * (area.lines - area.rows - area.y))};
}

Mpeg2Vector InFieldLines(Mpeg2Vector v) { return {v.x, v.y >> 1}; }

enum Bounds { kKnownInside, kUnknown };

// Returns the corresponding area of the chroma planes.
Area Halved(const Area& a) { return {a.x >> 1, a.y >> 1, a.rows >> 1, a.stride >> 1, a.lines, a.field}; }

template <Bounds kBounds>
[[gnu::always_inline]] inline void Mpeg2FormPrediction(const Mpeg2DecContext& context, const Area& luma,
                                                       const Mpeg2PlaneSet& reference, int reference_field,
                                                       Mpeg2Vector v, bool average) {
  const auto offset = [](const Area& area, int field, Mpeg2Vector by) {
    return ptrdiff_t{area.y + (by.y >> 1)} * area.stride + field * (area.stride >> 1) + area.x + (by.x >> 1);
  };
  const auto outside = [](const Area& area, ptrdiff_t first, Mpeg2Vector by, int width, int plane_size) {
    const ptrdiff_t end = first + (area.rows - 1 + (by.y & 1)) * area.stride + width + (by.x & 1);
    return kBounds == kUnknown && (first < 0 || end > plane_size);
  };
  const Mpeg2Kernels& kernels = Mpeg2KernelTable;
  const Mpeg2PlaneSet& picture = context.cur_planes;
  const int plane_size = luma.stride * luma.lines;

  const ptrdiff_t from = offset(luma, reference_field, v);
  if (outside(luma, from, v, 16, plane_size)) return;
  const auto luma_kernel = average ? kernels.Mpeg2LumaMcAvg : kernels.Mpeg2LumaMcPut;
  luma_kernel(reference.y + from, picture.y + offset(luma, luma.field, {}), luma.stride, luma.rows, v.x & 1, v.y & 1);

  const Area chroma = Halved(luma);
  const Mpeg2Vector c = {v.x / 2, v.y / 2};  // rounded towards zero, unlike all other halved values here
  const ptrdiff_t chroma_from = offset(chroma, reference_field, c), to = offset(chroma, chroma.field, {});
  if (outside(chroma, chroma_from, c, 8, plane_size / 4)) return;
  const auto chroma_kernel = average ? kernels.Mpeg2ChromaMcAvg : kernels.Mpeg2ChromaMcPut;
  chroma_kernel(reference.cb + chroma_from, picture.cb + to, chroma.stride, chroma.rows, c.x & 1, c.y & 1);
  chroma_kernel(reference.cr + chroma_from, picture.cr + to, chroma.stride, chroma.rows, c.x & 1, c.y & 1);
}

// Returns the frame that contains the reference field for forward prediction. The second field of a P frame can be
// predicted from the first field of the same frame, which has the other parity.
const Mpeg2PlaneSet& ForwardFrame(const Mpeg2DecContext& context, int field) {
  const bool own = context.second_field && context.picture_coding_type == kMpeg2P && field != context.Parity();
  return own ? context.bwd_frame : context.fwd_frame;
}

// Returns the vector that predicts `field` from the field of the other parity, `distance` field periods earlier
// (7.6.3.6).
Mpeg2Vector Mpeg2DualPrimeVector(Mpeg2Vector v, Mpeg2Vector dmvector, int distance, int field) {
  const auto scaled = [distance](int part) { return (part * distance + (part > 0)) >> 1; };
  return {scaled(v.x) + dmvector.x, scaled(v.y) + dmvector.y + (field == 0 ? -1 : 1)};
}

void PredictDualPrime(const Mpeg2DecContext& context, const Mb& mb) {
  const auto predict = [&](const Area& area, int field, Mpeg2Vector coded, int distance) {
    const Mpeg2Vector v = Clamped(context, area, coded);
    Mpeg2FormPrediction<kKnownInside>(context, area, context.fwd_frame, field, v, false);
    Mpeg2FormPrediction<kUnknown>(context, area, ForwardFrame(context, 1 - field), 1 - field,
                                  Mpeg2DualPrimeVector(v, mb.dmvector, distance, field), true);
  };
  if (!context.IsFrame()) return predict(WholeArea(context, mb), context.Parity(), mb.forward.vector[0], 1);
  for (const int field : {0, 1}) {
    const bool comes_first = context.top_field_first == (field == 0);
    predict(FieldArea(context, mb, field), field, InFieldLines(mb.forward.vector[0]), comes_first ? 1 : 3);
  }
}

template <bool kForward>
void PredictDirection(const Mpeg2DecContext& context, const Mb& mb, bool average) {
  const Mpeg2Motion& motion = kForward ? mb.forward : mb.backward;
  const auto predict = [&](const Area& area, int field, Mpeg2Vector v) __attribute__((always_inline)) {
    const Mpeg2PlaneSet& reference = kForward ? ForwardFrame(context, field) : context.bwd_frame;
    Mpeg2FormPrediction<kKnownInside>(context, area, reference, field, Clamped(context, area, v), average);
  };
  if (mb.motion_type == (context.IsFrame() ? Mb::kFrameMotion : Mb::kFieldMotion)) {
    predict(WholeArea(context, mb), context.IsFrame() ? 0 : motion.field_select[0], motion.vector[0]);
  } else if (kForward && mb.motion_type == Mb::kDualPrime) {
    PredictDualPrime(context, mb);
  } else if (context.IsFrame()) {
    if (kForward && mb.motion_type == Mb::kReserved) return;
    for (const int r : {0, 1})
      predict(FieldArea(context, mb, r), motion.field_select[r], InFieldLines(motion.vector[r]));
  } else if (mb.motion_type == Mb::k16x8) {
    for (const int r : {0, 1}) predict(HalfArea(context, mb, r), motion.field_select[r], motion.vector[r]);
  }
}

// Copies a run of unchanged macroblocks, which are common with a fixed camera. Copying whole lines is faster than
// copying one macroblock after the other.
void CopyStill(const Mpeg2DecContext& context, const Area& luma, int count) {
  const auto copy = [&](const Area& area, const uint8_t* from, uint8_t* to, int width) {
    const ptrdiff_t at = area.y * area.stride + area.x, field = context.Parity() * (area.stride / 2);
    CopyRows(to + at, area.stride, from + field + at, area.stride, width, area.rows);
  };
  copy(luma, context.fwd_frame.y, context.cur_planes.y, 16 * count);
  copy(Halved(luma), context.fwd_frame.cb, context.cur_planes.cb, 8 * count);
  copy(Halved(luma), context.fwd_frame.cr, context.cur_planes.cr, 8 * count);
}

bool PredictsForward(const Mpeg2DecContext& context, const Mb& mb) {
  return (mb.type & Mb::kForward) || context.picture_coding_type == kMpeg2P;
}

}  // namespace

void Mpeg2PredictMacroblock(const Mpeg2DecContext& context, const Mb& mb) {
  const bool forward = PredictsForward(context, mb);
  if (forward) PredictDirection<true>(context, mb, false);
  if (mb.type & Mb::kBackward) PredictDirection<false>(context, mb, forward);
}

void Mpeg2PredictSkipped(const Mpeg2DecContext& context, const Mb& mb, int count) {
  constexpr int kWorthCopying = 3;
  Area area = WholeArea(context, mb);
  if (context.picture_coding_type == kMpeg2P && count >= kWorthCopying) return CopyStill(context, area, count);
  const bool forward = PredictsForward(context, mb);
  const int field = context.Parity();
  for (; count > 0; --count, area.x += 16) {
    if (forward) Mpeg2FormPrediction<kUnknown>(context, area, context.fwd_frame, field, mb.forward.vector[0], false);
    if (mb.type & Mb::kBackward) {
      Mpeg2FormPrediction<kUnknown>(context, area, context.bwd_frame, field, mb.backward.vector[0], forward);
    }
  }
}

}  // namespace tessel
