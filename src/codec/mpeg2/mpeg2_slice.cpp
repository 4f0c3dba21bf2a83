#include "codec/mpeg2/mpeg2_slice.h"

#include <algorithm>

#include "codec/mpeg2/mpeg2_blocks.h"
#include "codec/mpeg2/mpeg2_prediction.h"
#include "codec/mpeg2/mpeg2_vectors.h"

namespace tessel {
namespace {

using namespace mpeg2;
using Mb = Mpeg2Macroblock;

constexpr CodeTable<11> kAddressIncrements(kAddressIncrementWords, 0);
constexpr CodeTable<6> kMacroblockTypes[3] = {{kITypeWords, 0}, {kPTypeWords, 0}, {kBTypeWords, 0}};
constexpr CodeTable<9> kPatterns(kPatternWords, 0);

int ReadQuantiserScale(const Mpeg2DecContext& context, Mpeg2BitReader& bits) {
  const uint32_t code = bits.Bits(5);
  return context.q_scale_type ? kNonLinearScale[code] : 2 * static_cast<int>(code);
}

// Reads a slice header. Pictures are never high enough for a slice_vertical_position_extension.
void Mpeg2ReadSliceHeader(const Mpeg2DecContext& context, Mpeg2BitReader& bits, Mb& mb) {
  mb.quantiser_scale = ReadQuantiserScale(context, bits);
  while (bits.Flag()) bits.Skip(8);  // intra_slice with its reserved bits, and extra_information_slice
}

// Reads the address increment of a macroblock. Returns 0 for an invalid code, such as the zeros after the last
// macroblock of a slice.
int Mpeg2ReadAddressIncrement(Mpeg2BitReader& bits) {
  constexpr int kBeyondEveryPicture = 1 << 20;
  for (int escapes = 0;;) {
    bits.Refill();
    const int8_t code = kAddressIncrements.Read(bits);
    if (code > 0) return escapes + code;
    if (code == 0) return 0;
    if (code == kAddressEscape) escapes = std::min(escapes + 33, kBeyondEveryPicture);
  }
}

void ResetVectors(Mpeg2Motion& motion) { motion.vector[0] = motion.vector[1] = {}; }
void ResetDc(Mb& mb) { std::ranges::fill(mb.dc_pred, 0); }

// Selects prediction with one vector for the whole macroblock. In a field picture, it refers to the field of the same
// parity.
void UseWholeMotion(const Mpeg2DecContext& context, Mb& mb) {
  mb.motion_type = context.IsFrame() ? Mb::kFrameMotion : Mb::kFieldMotion;
  mb.forward.field_select[0] = mb.backward.field_select[0] = context.Parity();
}

// Reads the type and the prediction modes of a macroblock. Returns false if the type is invalid.
bool Mpeg2ReadMacroblockModes(const Mpeg2DecContext& context, Mpeg2BitReader& bits, Mb& mb) {
  mb.type = kMacroblockTypes[context.picture_coding_type - kMpeg2I].Read(bits);
  if (mb.type == 0) return false;
  const bool frames_only = context.IsFrame() && context.frame_pred_frame_dct;
  if (!frames_only && (mb.type & (Mb::kForward | Mb::kBackward))) {
    mb.motion_type = static_cast<int>(bits.Bits(2));
  } else {
    UseWholeMotion(context, mb);
  }
  mb.dct_type = context.IsFrame() && !frames_only && (mb.type & (Mb::kIntra | Mb::kPattern)) && bits.Flag();
  return true;
}

// Reads the rest of a macroblock's header. Returns false if a vector can't be read.
bool Mpeg2DecodeMacroblockHeader(const Mpeg2DecContext& context, Mpeg2BitReader& bits, Mb& mb) {
  if (mb.type & Mb::kQuant) mb.quantiser_scale = ReadQuantiserScale(context, bits);
  const bool intra = mb.type & Mb::kIntra, concealment = intra && context.concealment_motion_vectors;
  if ((mb.type & Mb::kForward) || concealment) {
    if (!Mpeg2ReadMotionVectors(bits, context.f_code[0], context.IsFrame(), mb.motion_type, &mb.forward,
                                &mb.dmvector)) {
      return false;
    }
  } else if (intra || context.picture_coding_type == kMpeg2P) {
    ResetVectors(mb.forward);
  }
  if ((mb.type & Mb::kBackward) &&
      !Mpeg2ReadMotionVectors(bits, context.f_code[1], context.IsFrame(), mb.motion_type, &mb.backward, nullptr)) {
    return false;
  }
  if (concealment) {
    bits.Skip(1);  // marker
  } else if (intra) {
    ResetVectors(mb.backward);
  } else {
    ResetDc(mb);
    mb.pattern = mb.type & Mb::kPattern ? kPatterns.Read(bits) : 0;
  }
  return true;
}

// Moves `mb` forward by `count` macroblocks, at most to the start of the next row.
void Advance(const Mpeg2DecContext& context, Mb& mb, int count) {
  mb.x += 16 * count;
  if (mb.x == context.padded_width) {
    mb.x = 0;
    mb.y += 16;
  }
}

// Predicts skipped macroblocks. In a P picture they have no motion, in a B picture that of the previous macroblock
// (7.6.6).
void SkipMacroblocks(const Mpeg2DecContext& context, Mb& mb, int count) {
  ResetDc(mb);
  if (context.picture_coding_type == kMpeg2P) ResetVectors(mb.forward);
  UseWholeMotion(context, mb);
  while (count > 0) {
    const int in_row = std::min(count, context.mb_width() - mb.x / 16);
    Mpeg2PredictSkipped(context, mb, in_row);
    Advance(context, mb, in_row);
    count -= in_row;
  }
}

}  // namespace

Mpeg2SliceResult Mpeg2DecodeSlice(const Mpeg2DecContext& context, int row, Mpeg2BitReader bits) {
  Mb mb;
  Mpeg2ReadSliceHeader(context, bits, mb);
  const int first_increment = Mpeg2ReadAddressIncrement(bits);
  if (first_increment == 0) return {};
  const int first = row * context.mb_width() + first_increment - 1;
  if (first >= context.mb_count()) return {.bad = true};
  mb.x = 16 * (first % context.mb_width());
  mb.y = 16 * (first / context.mb_width());

  const int room = context.mb_count() - first;
  int done = 0;
  while (Mpeg2ReadMacroblockModes(context, bits, mb)) {
    if (!Mpeg2DecodeMacroblockHeader(context, bits, mb)) return {done, true};
    if (mb.type & Mb::kIntra) {
      Mpeg2DecodeIntraBlocks(context, bits, mb);
    } else {
      Mpeg2PredictMacroblock(context, mb);
      if (mb.pattern != 0) Mpeg2DecodeNonIntraBlocks(context, bits, mb);
    }
    if (++done == room) break;
    Advance(context, mb, 1);

    const int increment = Mpeg2ReadAddressIncrement(bits);
    if (increment == 0) break;
    if (increment > room - done) return {done, true};
    if (increment > 1) SkipMacroblocks(context, mb, increment - 1);
    done += increment - 1;
  }
  return {done, false};
}

}  // namespace tessel
