// Writes the new picture from the two others and the vector field.
#include <cstring>

#include "picture/motion_flow/context.h"

namespace tessel {
namespace {

constexpr int32_t kBlock = MotionFlowContext::kBlock;
// The size of the strips at the band's bottom and right edges whose luma is averaged without motion.
constexpr int32_t kRim = 8;

// The same plane of all three pictures, from some position on.
struct Plane {
  Plane At(int32_t x, int32_t y) const {
    const ptrdiff_t offset = MotionVector{x, y}.Offset(stride);
    return {earlier + offset, later + offset, out + offset, stride};
  }

  const uint8_t* earlier;
  const uint8_t* later;
  uint8_t* out;
  int32_t stride;
};

enum Rounding { kDown = 0, kUp = 1 };

template <Rounding kRounding>
void AverageLine(const uint8_t* a, const uint8_t* b, uint8_t* __restrict out, int32_t width) {
#pragma GCC unroll 1
  for (int32_t x = 0; x < width; ++x) out[x] = static_cast<uint8_t>((a[x] + b[x] + kRounding) >> 1);
}

template <Rounding kRounding>
[[gnu::always_inline]] inline void Average(const Plane& plane, int32_t width, int32_t height, MotionVector v = {}) {
  const ptrdiff_t motion = v.Offset(plane.stride);
  for (int32_t y = 0; y < height; ++y) {
    const Plane line = plane.At(0, y);
    AverageLine<kRounding>(line.earlier + motion, line.later - motion, line.out, width);
  }
}

enum class Source { kBoth, kEarlier, kLater, kBothInPlace };

// Selects the pictures that a macroblock is built from. `inward` points from the border into the picture, and is zero
// for the interior. A macroblock in the border is copied from the picture in which its motion stays inside. In a
// corner, horizontal and vertical motion may point to different pictures. The two are then averaged without motion.
Source SourceOf(MotionVector inward, MotionVector v) {
  if (inward == MotionVector{}) return Source::kBoth;
  const bool in_x = inward.x * v.x > 0, in_y = inward.y * v.y > 0;
  if (!in_x && !in_y) return Source::kLater;
  return (in_x || inward.x == 0) && (in_y || inward.y == 0) ? Source::kEarlier : Source::kBothInPlace;
}

int32_t Inward(int32_t place, int32_t count, int32_t border) {
  return place < border ? 1 : place >= count - border ? -1 : 0;
}

template <int32_t kSize>
void WriteBlock(const Plane& block, Source source, MotionVector v) {
  if (source == Source::kBoth || source == Source::kBothInPlace) {
    return Average<kUp>(block, kSize, kSize, source == Source::kBoth ? v : MotionVector{});
  }
  const ptrdiff_t motion = v.Offset(block.stride);
  const uint8_t* const from = source == Source::kEarlier ? block.earlier + motion : block.later - motion;
  for (ptrdiff_t y = 0; y < kSize; ++y) std::memcpy(block.out + y * block.stride, from + y * block.stride, kSize);
}

// Writes one plane. `kScale` is the number of luma samples per sample of the plane in each direction.
template <int32_t kScale>
void WritePlane(const MotionFlowContext& context, const Plane& plane) {
  constexpr int32_t kSize = kBlock / kScale;
  const int32_t top = context.BandTop() / kScale, bottom = top + context.band_height / kScale;
  Average<kDown>(plane, plane.stride, top);
  Average<kDown>(plane.At(0, bottom), plane.stride, context.height / kScale - bottom);

  const int32_t columns = context.Columns(), rows = context.Rows();
  for (int32_t row = 0; row < rows; ++row) {
    for (int32_t column = 0; column < columns; ++column) {
      const MotionVector v = context.field[row * columns + column];
      const MotionVector inward{Inward(column, columns, MotionFlowContext::kBorderColumns),
                                Inward(row, rows, MotionFlowContext::kBorderRows)};
      WriteBlock<kSize>(plane.At(column * kSize, top + row * kSize), SourceOf(inward, v), v / kScale);
    }
  }
}

}  // namespace

void MOTIONFLOW_Synthesize(const MotionFlowContext& context) {
  const MotionFlowIo& io = context.io;
  const Plane luma{io.earlier.luma, io.later.luma, io.output.luma, context.width};
  WritePlane<1>(context, luma);
  const Plane band = luma.At(0, context.BandTop());
  Average<kUp>(band.At(0, context.band_height - kRim), context.width, kRim);
  Average<kUp>(band.At(context.width - kRim, 0), kRim, context.band_height);

  for (const int i : {0, 1}) {
    WritePlane<2>(context, {io.earlier.chroma[i], io.later.chroma[i], io.output.chroma[i], context.width / 2});
  }
}

}  // namespace tessel
