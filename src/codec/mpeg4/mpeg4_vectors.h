// Reads motion vectors, and predicts them from their neighbours (ISO/IEC 14496-2 7.6.3, 7.6.5, 7.7.2).
#pragma once

#include <algorithm>

#include "codec/mpeg4/mpeg4_context.h"
#include "codec/mpeg4/mpeg4_tables.h"

namespace tessel {

// Reads one component of a vector difference. It has at most 19 bits, which must be in the window.
inline int Mpeg4ReadMvd(SliceReader& bits, int fcode) {
  static constexpr CodeTable<7> kShort(kMpeg4MotionWords, -1);
  static constexpr CodeTable<7> kLong(kMpeg4MotionWords, -1, "00000");
  const uint64_t window = bits.Window();
  if (window >> 63) {
    bits.Drop(1);
    return 0;
  }
  int code = kShort.Find(window).value, length = kShort.Find(window).length;
  if (length == 0) {
    code = kLong.Find(window << 5).value;
    length = kLong.Find(window << 5).length;
  }
  const auto sign_and_residual = static_cast<int>(window << length >> (64 - fcode));
  bits.Drop(length + fcode);
  const int negative = sign_and_residual >> (fcode - 1);
  const int magnitude = ((code - 1 - negative) << (fcode - 1)) + sign_and_residual + 1;
  return (magnitude ^ -negative) + negative;
}

// Wraps a component around within the range for `fcode`, which is -32..31 for 1 and doubles with each step.
inline int16_t Mpeg4Wrap(int component, int fcode) {
  const int unused_bits = 32 - 5 - fcode;
  return static_cast<int16_t>(component << unused_bits >> unused_bits);
}

inline Mpeg4Vector Mpeg4DecodeMbVector(SliceReader& bits, int fcode, Mpeg4Vector predicted) {
  bits.Refill();
  const int16_t x = Mpeg4Wrap(predicted.x + Mpeg4ReadMvd(bits, fcode), fcode);
  return {x, Mpeg4Wrap(predicted.y + Mpeg4ReadMvd(bits, fcode), fcode)};
}

// Reads the vector of a field. The vertical difference is in rows of the field.
inline Mpeg4Vector Mpeg4DecodeFieldVector(SliceReader& bits, int fcode, Mpeg4Vector predicted) {
  bits.Refill();
  const int16_t x = Mpeg4Wrap(predicted.x + Mpeg4ReadMvd(bits, fcode), fcode);
  return {x, Mpeg4Wrap(2 * (predicted.y / 2 + Mpeg4ReadMvd(bits, fcode)), fcode)};
}

// Predicts the vector of a block in a P-VOP. The vectors of earlier blocks must be stored. Block 0 is also used for
// whole macroblocks.
template <int Block>
Mpeg4Vector Mpeg4PredictVector(const Mpeg4DecContext& context, const Mpeg4MbCursor& at) {
  const Mpeg4MbVectors& own = context.mv_current[at.number];
  int candidates = 0;
  const auto inside = [&](int block) {
    ++candidates;
    return own[block];
  };
  const auto outside = [&](bool in_picture, int number, int block) -> Mpeg4Vector {
    if (!in_picture || number < at.packet_first_mb) return {};
    ++candidates;
    const Mpeg4MbVectors& vectors = context.mv_current[number];
    if (!context.interlaced || !context.mb_info_current[number].field_prediction) return vectors[block];
    const auto mean = [](int sum) { return static_cast<int16_t>(sum >> 1 | (sum & 1)); };
    return {mean(vectors[0].x + vectors[2].x), mean(vectors[0].y + vectors[2].y)};
  };
  const int above = at.number - context.mb_cols;
  const Mpeg4Vector a = Block % 2 ? inside(Block & 2) : outside(at.x > 0, at.number - 1, Block | 1);
  const Mpeg4Vector b = Block >= 2 ? inside(0) : outside(true, above, Block | 2);
  const Mpeg4Vector c = Block >= 2 ? inside(1) : outside(at.x + 1 < context.mb_cols, above + 1, 2);
  // A single candidate is used unchanged: the others are zero, so the sum is equal to it.
  if (candidates == 1) return {static_cast<int16_t>(a.x + b.x + c.x), static_cast<int16_t>(a.y + b.y + c.y)};
  const auto median = [](int16_t p, int16_t q, int16_t r) {
    return std::max(std::min(p, q), std::min(std::max(p, q), r));
  };
  return {median(a.x, b.x, c.x), median(a.y, b.y, c.y)};
}

template <int Block>
void Mpeg4DecodeBlockVector(Mpeg4DecContext& context, const Mpeg4MbCursor& at) {
  context.mv_current[at.number][Block] =
      Mpeg4DecodeMbVector(context.bits, context.vop_fcode_forward, Mpeg4PredictVector<Block>(context, at));
}

}  // namespace tessel
