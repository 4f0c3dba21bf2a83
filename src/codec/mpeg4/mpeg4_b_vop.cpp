// Decodes B-VOPs (ISO/IEC 14496-2 7.6.9). Nothing is predicted from them, so their macroblocks are not recorded.
#include <algorithm>
#include <bit>

#include "codec/mpeg4/mpeg4_headers.h"
#include "codec/mpeg4/mpeg4_macroblocks.h"
#include "codec/mpeg4/mpeg4_prediction.h"
#include "codec/mpeg4/mpeg4_texture.h"
#include "codec/mpeg4/mpeg4_vectors.h"

namespace tessel {
namespace {

class BVopDecoder {
 public:
  explicit BVopDecoder(Mpeg4DecContext& context)
      : context_(context), bits_(context.bits), at_{.qp = context.quantiser} {}

  bool Decode() {
    for (const int count = context_.mb_count(); at_.number < count;) {
      while (Mpeg4IsResyncMarker(bits_, context_.resync_marker_bits)) {
        if (!StartPacket()) return false;
      }
      if (at_.x == 0) forward_ = backward_ = {};
      if (PassSkippedMbs(count)) continue;
      if (!DecodeMb() || bits_.BitsLeft() < 0) return false;
      at_.Advance(context_.mb_cols);
    }
    return true;
  }

 private:
  // The prediction modes. Each value is the number of zeros before the 1 in the mode's code.
  enum Mode { kDirect, kInterpolated, kBackward, kForward };
  using Predictors = std::array<Mpeg4Vector, 2>;  // for the top and the bottom field; frames use the first

  // Reads the header of a video packet. Skipped macroblocks have no bits, so the header is reached before the decoder
  // has processed those at the end of the previous packet. For the same reason, a packet may consist of nothing but its
  // header.
  bool StartPacket() {
    const int first = Mpeg4ReadVideoPacketHeader(context_);
    if (first == 0) return true;  // invalid, because no packet begins with macroblock 0; decoding continues after it
    if (first < at_.number) return false;
    while (at_.number < first) {
      if (!PassSkippedMbs(first)) at_.Advance(context_.mb_cols);
    }
    at_.qp = context_.quantiser;
    forward_ = backward_ = {};
    return true;
  }

  // Copies the skipped macroblocks from here up to the next one that is not skipped, the end of the row or `end`.
  // Returns whether there were any. A macroblock is skipped if the one at the same position in the newer reference was
  // not coded.
  bool PassSkippedMbs(int end) {
    const int max_count = std::min(end - at_.number, context_.mb_cols - at_.x);
    int count = 0;
    while (count < max_count && context_.mb_info_reference[at_.number + count].mb_type == kMbNotCoded) ++count;
    if (count == 0) return false;
    Mpeg4CopyMbs(context_, at_, count, context_.frame_ref_old);
    at_.number += count - 1;
    at_.x += count - 1;
    at_.Advance(context_.mb_cols);
    return true;
  }

  bool DecodeMb() {
    if (bits_.Flag()) return Mpeg4PredictDirectMb({});  // modb
    const bool has_cbp = !bits_.Flag();
    const int mode = std::countl_zero(bits_.Peek(4) << 28);
    if (mode > kForward) return false;
    bits_.Drop(mode + 1);
    Mpeg4Texture texture;
    if (has_cbp) texture.cbp = bits_.Bits(6);
    if (mode != kDirect && texture.cbp != 0 && bits_.Flag()) {
      at_.qp = std::clamp(at_.qp + (bits_.Flag() ? 2 : -2), 1, 31);  // dbquant
    }
    texture.field_dct = context_.interlaced && texture.cbp != 0 && bits_.Flag();
    if (mode != kDirect) {
      PredictFromVectors(static_cast<Mode>(mode));
    } else if (!Mpeg4PredictDirectMb(Mpeg4DecodeMbVector(bits_, 1, {}))) {
      return false;
    }
    return texture.cbp == 0 || Mpeg4DecodeInterResidual(context_, at_, texture);
  }

  void PredictFromVectors(Mode mode) {
    Mpeg4Motion forward, backward;
    if (context_.interlaced && bits_.Flag()) {
      if (mode != kBackward) forward = {{}, Mpeg4Motion::kFields, {bits_.Flag(), bits_.Flag()}};
      if (mode != kForward) backward = {{}, Mpeg4Motion::kFields, {bits_.Flag(), bits_.Flag()}};
    }
    if (mode != kBackward) Mpeg4DecodeBVectors(context_.vop_fcode_forward, forward_, forward);
    if (mode != kForward) Mpeg4DecodeBVectors(context_.vop_fcode_backward, backward_, backward);
    if (mode == kInterpolated) return Mpeg4PredictInterpolatedMb(context_, at_, forward, backward);
    if (mode == kForward) return Mpeg4PredictMb(context_, at_, forward, context_.frame_ref_old);
    Mpeg4PredictMb(context_, at_, backward, context_.frame_ref_new);
  }

  void Mpeg4DecodeBVectors(int fcode, Predictors& predictors, Mpeg4Motion& motion) {
    if (motion.shape == Mpeg4Motion::kWhole) {
      predictors.fill(motion.vectors[0] = Mpeg4DecodeMbVector(bits_, fcode, predictors[0]));
      return;
    }
    for (const int field : {0, 1}) {
      motion.vectors[2 * field] = predictors[field] = Mpeg4DecodeFieldVector(bits_, fcode, predictors[field]);
    }
  }

  // The two vectors of a direct macroblock. A vector of the newer reference is split between them in proportion to
  // time.
  struct DirectVectors {
    Mpeg4Vector forward, backward;
  };
  static DirectVectors Share(Mpeg4Vector whole, Mpeg4Vector difference, int64_t trb, int64_t trd) {
    DirectVectors shares;
    const auto share = [&](int16_t Mpeg4Vector::*component) {
      const int vector = whole.*component, change = difference.*component;
      const auto scaled = [&](int64_t ticks) { return vector == 0 ? 0 : ticks * vector / trd; };
      const auto forward = static_cast<int16_t>(scaled(trb) + change);
      shares.forward.*component = forward;
      shares.backward.*component = static_cast<int16_t>(change != 0 ? forward - vector : scaled(trb - trd));
    };
    share(&Mpeg4Vector::x);
    share(&Mpeg4Vector::y);
    return shares;
  }

  bool Mpeg4PredictDirectMb(Mpeg4Vector difference) {
    if (context_.interlaced && context_.mb_info_reference[at_.number].field_prediction) {
      return PredictDirectFields(difference);
    }
    const Mpeg4MbVectors& colocated = context_.mv_reference[at_.number];
    const int32_t trb = context_.times.trb, trd = context_.times.trd;
    // After a group header the times may be invalid. They are not needed then, because the newer reference is an I-VOP,
    // which has no vectors.
    if (trd <= 0 && colocated != Mpeg4MbVectors{}) return false;
    const bool alike = std::ranges::count(colocated, colocated[0]) == 4;
    Mpeg4Motion forward, backward;
    for (int block = 0; block < (alike ? 1 : 4); ++block) {
      const DirectVectors shares = Share(colocated[block], difference, trb, trd);
      forward.vectors[block] = shares.forward;
      backward.vectors[block] = shares.backward;
    }
    for (Mpeg4Motion* motion : {&forward, &backward}) {
      // Four equal vectors produce the same prediction as one, except with the quarter-sample filter, which mirrors
      // samples at the edges of a block.
      const Mpeg4Vector first = motion->vectors[0];
      if (alike && (!context_.quarter_sample || ((first.x | first.y) & 3) == 0)) continue;
      if (alike) motion->vectors.fill(first);
      motion->shape = Mpeg4Motion::kBlocks;
    }
    Mpeg4PredictInterpolatedMb(context_, at_, forward, backward);
    return true;
  }

  // Predicts each field with its own vector (7.7.2.2). Times are relative to the field that this vector refers to.
  bool PredictDirectFields(Mpeg4Vector difference) {
    const bool(&from_bottom)[2] = context_.mb_info_reference[at_.number].from_bottom_field;
    Mpeg4Motion forward{{}, Mpeg4Motion::kFields, {from_bottom[0], from_bottom[1]}};
    Mpeg4Motion backward{{}, Mpeg4Motion::kFields, {false, true}};
    for (const int field : {0, 1}) {
      const int64_t later = context_.top_field_first ? field - from_bottom[field] : from_bottom[field] - field;
      const int64_t trb = context_.field_times.trb + later, trd = context_.field_times.trd + later;
      if (trd <= 0) return false;
      const Mpeg4Vector whole = context_.mv_reference[at_.number][2 * field];
      const auto [ahead, back] = Share({whole.x, static_cast<int16_t>(whole.y / 2)}, difference, trb, trd);
      forward.vectors[2 * field] = {ahead.x, static_cast<int16_t>(2 * ahead.y)};
      backward.vectors[2 * field] = {back.x, static_cast<int16_t>(2 * back.y)};
    }
    Mpeg4PredictInterpolatedMb(context_, at_, forward, backward);
    return true;
  }

  Mpeg4DecContext& context_;
  SliceReader& bits_;
  Mpeg4MbCursor at_;
  Predictors forward_{}, backward_{};
};

}  // namespace

bool Mpeg4DecodeBVop(Mpeg4DecContext& context) { return BVopDecoder(context).Decode(); }

}  // namespace tessel
