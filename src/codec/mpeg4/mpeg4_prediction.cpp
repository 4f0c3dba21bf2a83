#include "codec/mpeg4/mpeg4_prediction.h"

#include <algorithm>

#include "codec/common/rows.h"

namespace tessel {
namespace {

// Predicts a luma block of NxN samples with a vector in quarter samples. If both components have a fraction, the
// horizontal pass comes first and produces one extra row.
template <int N, bool Average>
void Mpeg4QpelPred(const Mpeg4DecContext& context, uint8_t* dst, const uint8_t* ref, int dx, int dy, ptrdiff_t pitch) {
  const Mpeg4KernelTable& kernels = *context.kernels;
  const bool rounding = context.vop_rounding_type;
  const uint8_t* src = ref + (dy >> 2) * pitch + (dx >> 2);
  const int fx = dx & 3, fy = dy & 3;
  if (fx == 0 && fy == 0) {
    if (N == 8) return (Average ? kernels.Mpeg4Average8x8 : kernels.Mpeg4Copy8x8)(dst, src, pitch);
    return (Average ? kernels.Mpeg4HalfpelMc16x16Avg : kernels.Mpeg4HalfpelMc16x16Put)(dst, src, 0, 0, pitch, rounding);
  }
  const Mpeg4QpelPassTable& last = Average ? *kernels.Mpeg4QpelAvg : *kernels.Mpeg4QpelPut;
  if (fy == 0) return last[Mpeg4QpelSlotOf(N == 16 ? H16Half : H8Half, fx)](dst, src, N, pitch, rounding);
  if (fx != 0) {
    uint8_t* const scratch = context.frame_aux.y;
    (*kernels.Mpeg4QpelPut)[Mpeg4QpelSlotOf(N == 16 ? H16Half : H8Half, fx)](scratch, src, N + 1, pitch, rounding);
    src = scratch;
  }
  last[Mpeg4QpelSlotOf(N == 16 ? V16Half : V8Half, fy)](dst, src, N, pitch, rounding);
}

// Derives a component of a chroma vector, in half samples, from a single luma vector. Quarter-sample positions are
// rounded to half samples.
int ChromaOfOne(int component) { return component >> 1 | (component & 1); }
// Derives a component of a chroma vector, in half samples, from the sum of four luma vectors.
int ChromaOfFour(int sum) {
  static constexpr uint8_t kRounding[16] = {0, 0, 0, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 1, 1};
  return (sum >> 3) + kRounding[sum & 15];
}

// Clamps a vector component, so that a block of `size` samples at `position` stays within the border of a plane with
// `extent` samples. Further outside, the prediction would be the same. The component has 2^shift steps per sample.
int Clamp(int component, int position, int size, int extent, int border, int shift) {
  return std::clamp(component, (-border - position) << shift, (extent + border - size - position) << shift);
}

// Prefetches some of the cache lines to the right of a macroblock. This is necessary because a macroblock touches more
// rows than the processor prefetches automatically. Four macroblocks share the 16 rows of luma, and eight share the 8
// rows of chroma.
[[gnu::always_inline]] inline void Prefetch(const Mpeg4FrameSet& frame, const Mpeg4MbCursor& at, ptrdiff_t stride,
                                            int rows_down) {
  const auto prefetch = [](const uint8_t* plane, ptrdiff_t offset) {  // the address may be outside the plane
    __builtin_prefetch(reinterpret_cast<const void*>(reinterpret_cast<uintptr_t>(plane) + offset + 80));
  };
  const ptrdiff_t luma = at.LumaOffset(stride) + (rows_down + 4 * (at.x & 3)) * stride;
  for (int row = 0; row < 4; ++row) prefetch(frame.y, luma + row * stride);
  const ptrdiff_t chroma = at.ChromaOffset(stride) + ((rows_down >> 1) + (at.x & 7)) * (stride >> 1);
  prefetch(frame.cb, chroma);
  prefetch(frame.cr, chroma);
}

template <bool Average, bool Quarter>
class Predictor {
 public:
  Predictor(const Mpeg4DecContext& context, const Mpeg4MbCursor& at, const Mpeg4FrameSet& reference)
      : context_(context), reference_(reference), at_(at), stride_(context.stride) {}

  void Whole(Mpeg4Vector v) const {
    const ptrdiff_t offset = at_.LumaOffset(stride_);
    Luma<16>(offset, offset, LumaX(v.x, 0, 16), LumaY(v.y, 0, 16, kShift), stride_);
    Chroma(ChromaOfOne(InHalves(v.x)), ChromaOfOne(InHalves(v.y)));
  }

  void Blocks(const Mpeg4MbVectors& vectors) const {
    int sum_x = 0, sum_y = 0;
    for (int block = 0; block < 4; ++block) {
      const Mpeg4Vector v = vectors[block];
      const int x = block % 2 * 8, y = block / 2 * 8;
      const ptrdiff_t offset = at_.LumaOffset(stride_) + y * stride_ + x;
      Luma<8>(offset, offset, LumaX(v.x, x, 8), LumaY(v.y, y, 8, kShift), stride_);
      sum_x += InHalves(v.x);
      sum_y += InHalves(v.y);
    }
    Chroma(ChromaOfFour(sum_x), ChromaOfFour(sum_y));
  }

  // Predicts one field of the macroblock. One row of a field is two rows of the frame, so vertical steps are doubled.
  void Field(int field, Mpeg4Vector v, bool from_bottom) const {
    const int field_y = v.y >> 1, dx = LumaX(v.x, 0, 16), dy = LumaY(field_y, 0, 16, kShift - 1);
    for (const ptrdiff_t offset : {at_.LumaOffset(stride_), at_.LumaOffset(stride_) + 8}) {
      Luma<8>(offset + field * stride_, offset + from_bottom * stride_, dx, dy, 2 * stride_);
    }
    const ptrdiff_t offset = at_.ChromaOffset(stride_), row = stride_ / 2;
    BothChroma(Average ? kernels().Mpeg4FieldMc8x4Avg : kernels().Mpeg4FieldMc8x4Put, offset + field * row,
               offset + from_bottom * row, ChromaX(ChromaOfOne(InHalves(v.x))),
               ChromaY(ChromaOfOne(Quarter ? field_y >> 1 : field_y), 0), 2 * row);
  }

 private:
  static constexpr int kShift = Quarter ? 2 : 1;

  static int InHalves(int component) { return Quarter ? component / 2 : component; }
  const Mpeg4KernelTable& kernels() const { return *context_.kernels; }

  int LumaX(int dx, int x, int size) const {
    return Clamp(dx, 16 * at_.x + x, size, context_.coded_width, kMpeg4Border, kShift);
  }
  int LumaY(int dy, int y, int size, int shift) const {
    return Clamp(dy, 16 * at_.y + y, size, context_.coded_height, kMpeg4Border, shift);
  }
  int ChromaX(int dx) const { return Clamp(dx, 8 * at_.x, 8, 8 * context_.mb_cols, kMpeg4Border / 2, 1); }
  int ChromaY(int dy, int shift) const {
    return Clamp(dy, 8 * at_.y, 8, 8 * context_.mb_rows, kMpeg4Border / 2, shift);
  }

  template <int N>
  Mpeg4HalfpelMc HalfpelKernel() const {
    if (N == 16) return Average ? kernels().Mpeg4HalfpelMc16x16Avg : kernels().Mpeg4HalfpelMc16x16Put;
    return Average ? kernels().Mpeg4HalfpelMc8x8Avg : kernels().Mpeg4HalfpelMc8x8Put;
  }

  template <int N>
  void Luma(ptrdiff_t to, ptrdiff_t from, int dx, int dy, ptrdiff_t pitch) const {
    uint8_t* const dst = context_.frame_current.y + to;
    if (Quarter) return Mpeg4QpelPred<N, Average>(context_, dst, reference_.y + from, dx, dy, pitch);
    HalfpelKernel<N>()(dst, reference_.y + from, dx, dy, pitch, context_.vop_rounding_type);
  }

  void Chroma(int dx, int dy) const {
    const ptrdiff_t offset = at_.ChromaOffset(stride_);
    BothChroma(HalfpelKernel<8>(), offset, offset, ChromaX(dx), ChromaY(dy, 1), stride_ >> 1);
  }

  void BothChroma(Mpeg4HalfpelMc kernel, ptrdiff_t to, ptrdiff_t from, int dx, int dy, ptrdiff_t pitch) const {
    kernel(context_.frame_current.cb + to, reference_.cb + from, dx, dy, pitch, context_.vop_rounding_type);
    kernel(context_.frame_current.cr + to, reference_.cr + from, dx, dy, pitch, context_.vop_rounding_type);
  }

  const Mpeg4DecContext& context_;
  const Mpeg4FrameSet& reference_;
  const Mpeg4MbCursor& at_;
  const ptrdiff_t stride_;
};

template <bool Average, bool Quarter>
void Predict(const Mpeg4DecContext& context, const Mpeg4MbCursor& at, const Mpeg4Motion& motion,
             const Mpeg4FrameSet& reference) {
  Prefetch(reference, at, context.stride, (motion.vectors[0].y >> (Quarter ? 2 : 1)) + 1);
  if (!Average) Prefetch(context.frame_current, at, context.stride, 0);
  const Predictor<Average, Quarter> predictor(context, at, reference);
  if (motion.shape == Mpeg4Motion::kWhole) return predictor.Whole(motion.vectors[0]);
  if (motion.shape == Mpeg4Motion::kBlocks) return predictor.Blocks(motion.vectors);
  for (const int field : {0, 1}) predictor.Field(field, motion.vectors[2 * field], motion.from_bottom_field[field]);
}

}  // namespace

void Mpeg4PredictMb(const Mpeg4DecContext& context, const Mpeg4MbCursor& at, const Mpeg4Motion& motion,
                    const Mpeg4FrameSet& reference) {
  if (context.quarter_sample) return Predict<false, true>(context, at, motion, reference);
  Predict<false, false>(context, at, motion, reference);
}

void Mpeg4PredictInterpolatedMb(const Mpeg4DecContext& context, const Mpeg4MbCursor& at, const Mpeg4Motion& forward,
                                const Mpeg4Motion& backward) {
  Mpeg4PredictMb(context, at, forward, context.frame_ref_old);
  if (context.quarter_sample) return Predict<true, true>(context, at, backward, context.frame_ref_new);
  Predict<true, false>(context, at, backward, context.frame_ref_new);
}

void Mpeg4CopyMbs(const Mpeg4DecContext& context, const Mpeg4MbCursor& first, int count,
                  const Mpeg4FrameSet& reference) {
  const ptrdiff_t stride = context.stride, luma = first.LumaOffset(stride), chroma = first.ChromaOffset(stride);
  CopyRows(context.frame_current.y + luma, stride, reference.y + luma, stride, 16 * count, 16);
  CopyRows(context.frame_current.cb + chroma, stride / 2, reference.cb + chroma, stride / 2, 8 * count, 8);
  CopyRows(context.frame_current.cr + chroma, stride / 2, reference.cr + chroma, stride / 2, 8 * count, 8);
}

}  // namespace tessel
