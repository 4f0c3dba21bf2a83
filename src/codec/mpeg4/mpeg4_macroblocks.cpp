// Decodes I- and P-VOPs.
#include "codec/mpeg4/mpeg4_macroblocks.h"

#include <algorithm>

#include "codec/mpeg4/mpeg4_headers.h"
#include "codec/mpeg4/mpeg4_prediction.h"
#include "codec/mpeg4/mpeg4_tables.h"
#include "codec/mpeg4/mpeg4_texture.h"
#include "codec/mpeg4/mpeg4_vectors.h"

namespace tessel {
namespace {

constexpr CodeTable<6, Mpeg4Mcbpc> kMcbpcI(kMpeg4McbpcIWords, {kMbInvalid, 0});
constexpr CodeTable<9, Mpeg4Mcbpc> kMcbpcP(kMpeg4McbpcPWords, {kMbInvalid, 0});
constexpr CodeTable<6> kCbpy(kMpeg4CbpyWords, 0);

// Skips stuffing, which consists of zeros and a 1, and reads the header of a video packet if one starts here. Returns
// false if the packet begins with an earlier macroblock.
bool FindMacroblock(Mpeg4DecContext& context, Mpeg4MbCursor& at, int stuffing_bits) {
  while (context.bits.Peek(stuffing_bits) == 1) context.bits.Drop(stuffing_bits);
  if (!Mpeg4IsResyncMarker(context.bits, context.resync_marker_bits)) [[likely]] {
    return true;
  }
  const int first = Mpeg4ReadVideoPacketHeader(context);
  if (first == 0) return true;  // invalid, because no packet begins with macroblock 0; decoding continues after it
  if (first < at.number) return false;
  at = {first, first % context.mb_cols, first / context.mb_cols, first, context.quantiser};
  return true;
}

// Reads the elements of a macroblock's header that follow mcbpc, up to dct_type. Records the macroblock and updates
// at.qp.
[[gnu::always_inline]] inline Mpeg4Texture ReadMbHeader(Mpeg4DecContext& context, Mpeg4MbCursor& at, Mpeg4Mcbpc mcbpc) {
  static constexpr int8_t kDquant[4] = {-1, -2, 1, 2};
  SliceReader& bits = context.bits;
  Mpeg4MbInfo info = {static_cast<Mpeg4MbType>(mcbpc.mb_type), 0, false};
  Mpeg4Texture texture;
  texture.ac_pred_flag = info.intra() && bits.Flag();
  texture.cbp = (kCbpy.Read(bits) ^ (info.intra() ? 0 : 15)) << 2 | mcbpc.cbpc;
  texture.separate_dc = at.qp < context.intra_dc_threshold;  // depends on the QP before dquant
  if (info.mb_type == kMbInterQ || info.mb_type == kMbIntraQ) at.qp = std::clamp(at.qp + kDquant[bits.Bits(2)], 1, 31);
  texture.field_dct = context.interlaced && (info.intra() || texture.cbp != 0) && bits.Flag();
  info.qp = static_cast<uint8_t>(at.qp);
  context.mb_info_current[at.number] = info;
  return texture;
}

Mpeg4Motion ReadMotion(Mpeg4DecContext& context, const Mpeg4MbCursor& at, bool four_vectors) {
  SliceReader& bits = context.bits;
  Mpeg4MbVectors& stored = context.mv_current[at.number];
  if (four_vectors) {
    Mpeg4DecodeBlockVector<0>(context, at);
    Mpeg4DecodeBlockVector<1>(context, at);
    Mpeg4DecodeBlockVector<2>(context, at);
    Mpeg4DecodeBlockVector<3>(context, at);
    return {stored, Mpeg4Motion::kBlocks};
  }
  const Mpeg4Vector predicted = Mpeg4PredictVector<0>(context, at);
  if (!context.interlaced || !bits.Flag()) {
    const Mpeg4Vector vector = Mpeg4DecodeMbVector(bits, context.vop_fcode_forward, predicted);
    stored.fill(vector);
    return {{vector}};
  }
  const bool top_from_bottom = bits.Flag(), bottom_from_bottom = bits.Flag();
  Mpeg4MbInfo& info = context.mb_info_current[at.number];
  info = {info.mb_type, info.qp, true, {top_from_bottom, bottom_from_bottom}};
  stored[0] = stored[1] = Mpeg4DecodeFieldVector(bits, context.vop_fcode_forward, predicted);
  stored[2] = stored[3] = Mpeg4DecodeFieldVector(bits, context.vop_fcode_forward, predicted);
  return {stored, Mpeg4Motion::kFields, {top_from_bottom, bottom_from_bottom}};
}

// Copies a run of macroblocks that are not coded, and leaves the cursor at the last of them. The run ends at the end of
// the row or of the bits in the window, if not before. Each of these macroblocks is represented by a single 1. Neither
// stuffing nor a packet header begins with a 1, so there is no need to look for them in between.
void DecodeNotCodedMbs(Mpeg4DecContext& context, Mpeg4MbCursor& at) {
  SliceReader& bits = context.bits;
  bits.Refill();
  const int count = std::min({std::countl_one(bits.Window()), SliceReader::kRefilledBits, context.mb_cols - at.x});
  bits.Drop(count);
  std::fill_n(context.mb_info_current + at.number, count, Mpeg4MbInfo{kMbNotCoded, static_cast<uint8_t>(at.qp), false});
  std::fill_n(context.mv_current + at.number, count, Mpeg4MbVectors{});
  Mpeg4CopyMbs(context, at, count, context.frame_ref_new);
  at.number += count - 1;
  at.x += count - 1;
}

bool DecodeIMb(Mpeg4DecContext& context, Mpeg4MbCursor& at) {
  const Mpeg4Mcbpc mcbpc = kMcbpcI.Read(context.bits);
  return mcbpc.mb_type != kMbInvalid && Mpeg4DecodeIntraMb(context, at, ReadMbHeader(context, at, mcbpc));
}

bool DecodePMb(Mpeg4DecContext& context, Mpeg4MbCursor& at) {
  if (context.bits.Peek(1) != 0) {
    DecodeNotCodedMbs(context, at);
    return true;
  }
  context.bits.Drop(1);
  const Mpeg4Mcbpc mcbpc = kMcbpcP.Read(context.bits);
  if (mcbpc.mb_type == kMbInvalid) return false;
  const Mpeg4Texture texture = ReadMbHeader(context, at, mcbpc);
  if (mcbpc.mb_type >= kMbIntra) {
    context.mv_current[at.number] = {};
    return Mpeg4DecodeIntraMb(context, at, texture);
  }
  Mpeg4PredictMb(context, at, ReadMotion(context, at, mcbpc.mb_type == kMbInter4v), context.frame_ref_new);
  return texture.cbp == 0 || Mpeg4DecodeInterResidual(context, at, texture);
}

template <auto DecodeMb, int kStuffingBits>
bool DecodeMacroblocks(Mpeg4DecContext& context) {
  const int count = context.mb_count();
  for (Mpeg4MbCursor at{.qp = context.quantiser}; at.number < count; at.Advance(context.mb_cols)) {
    if (!FindMacroblock(context, at, kStuffingBits) || !DecodeMb(context, at)) return false;
    if (context.bits.BitsLeft() < 0) return false;
  }
  return true;
}

}  // namespace

bool Mpeg4DecodeIVop(Mpeg4DecContext& context) {
  std::fill_n(context.mv_current, context.mb_count(), Mpeg4MbVectors{});
  return DecodeMacroblocks<DecodeIMb, 9>(context);
}

bool Mpeg4DecodePVop(Mpeg4DecContext& context) { return DecodeMacroblocks<DecodePMb, 10>(context); }

}  // namespace tessel
