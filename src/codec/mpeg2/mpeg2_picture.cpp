#include "codec/mpeg2/mpeg2_picture.h"

#include <utility>

#include "codec/common/rows.h"
#include "codec/mpeg2/mpeg2_slice.h"

namespace tessel {
namespace {

// Whether this picture is the second field of the current frame. Its parity is not enough to tell: after one lost
// field, every later one would be paired with a field of the next frame.
bool IsPartnerOfFirstField(const Mpeg2DecContext& context) {
  if (context.IsFrame() || context.first_field == kMpeg2NoStructure) return false;
  const uint32_t first = context.frame_type, second = context.picture_coding_type;
  return context.picture_structure != context.first_field &&
         (second == first || (first == kMpeg2I && second == kMpeg2P));
}

const Mpeg2PlaneSet& CurrentFrame(const Mpeg2DecContext& context) {
  return context.picture_coding_type == kMpeg2B ? context.b_frame : context.bwd_frame;
}

void ChooseDestination(Mpeg2DecContext& context) {
  if (context.picture_coding_type != kMpeg2B && !context.second_field) std::swap(context.fwd_frame, context.bwd_frame);
  const Mpeg2PlaneSet& frame = CurrentFrame(context);
  const int down = context.Parity() * context.padded_width, fields = context.IsFrame() ? 1 : 2;
  context.cur_planes = {frame.y + down, frame.cb + down / 2, frame.cr + down / 2};
  context.cur_stride = fields * context.padded_width;
  // If the sequence may contain fields, each field has whole macroblocks, even in a frame picture (6.3.3).
  const int step = context.progressive_sequence && context.IsFrame() ? 16 : 32;
  context.cur_lines = static_cast<int>(Mpeg2RoundUp(context.height, step)) / fields;
}

}  // namespace

bool Mpeg2BeginPicture(Mpeg2DecContext& context) {
  if (!std::exchange(context.picture_pending, false) || context.picture_structure == kMpeg2NoStructure) return false;
  context.second_field = IsPartnerOfFirstField(context);
  context.first_field = context.CompletesFrame() ? kMpeg2NoStructure : context.picture_structure;
  if (!context.second_field) context.frame_type = context.picture_coding_type;
  return true;
}

bool Mpeg2DecodePicture(Mpeg2DecContext& context, Mpeg2StartCodes& codes) {
  ChooseDestination(context);
  // Valid slices don't overlap. Without this limit, a few bytes could make the decoder predict the whole picture again
  // and again.
  const int max_macroblocks = 2 * context.mb_count();
  int macroblocks = 0;
  bool any_bad = false;
  for (; codes.AtSlice(); codes.Next()) {
    if (macroblocks > max_macroblocks) continue;
    const Mpeg2SliceResult slice = Mpeg2DecodeSlice(context, codes.code() - kMpeg2FirstSlice, codes.Bits());
    macroblocks += slice.macroblocks;
    any_bad |= slice.bad || macroblocks > max_macroblocks;
  }
  // An incomplete reference picture is accepted, because the rest of its group needs it. An incomplete B picture is
  // rejected, because no other picture needs it. An interlaced sequence may have a macroblock row below the visible
  // lines, which some encoders don't send.
  const int shown_lines = context.height / (context.IsFrame() ? 1 : 2);
  const int min_macroblocks =
      context.picture_coding_type == kMpeg2B ? context.mb_width() * ((shown_lines + 15) / 16) : 1;
  return macroblocks >= min_macroblocks && !any_bad;
}

void Mpeg2CopyPictureOut(const Mpeg2DecContext& context, const Mpeg2PlaneSet& to) {
  CopyPicture(to, context.width, CurrentFrame(context), context.padded_width, context.width, context.height);
}

}  // namespace tessel
