#include "codec/mpeg4/mpeg4_picture.h"

#include "codec/common/borders.h"
#include "codec/common/rows.h"

namespace tessel {
namespace {

template <int Border>
void PadPlane(uint8_t* plane, ptrdiff_t stride, int height) {
  uint8_t* const first = plane - Border;
  lanes::PadSides<1, Border>(first, static_cast<int>(stride), stride, height);
  PadTopAndBottom(first, stride, height, Border);
}

// Filters the edges between blocks, first all horizontal ones, then all vertical ones. The same quantiser is used for
// the whole picture.
void DeblockPlane(const Mpeg4DecContext& context, uint8_t* plane, ptrdiff_t stride, int width, int height) {
  const auto filter = [&](Mpeg4DeblockEdge kernel, int first_x, int first_y) {
    for (int y = first_y; y < height; y += 8) {
      for (int x = first_x; x < width; x += 8) {
        kernel(plane + y * stride + x, stride, context.quantiser, (context.postfilter_flags & kMpeg4Smooth) != 0);
      }
    }
  };
  filter(context.kernels->Mpeg4DeblockHorizontalEdge, 0, 8);
  filter(context.kernels->Mpeg4DeblockVerticalEdge, 8, 0);
}

void Mpeg4PostFilter(const Mpeg4DecContext& context, const Mpeg4FrameSet& picture) {
  const int width = context.coded_width, height = context.coded_height;
  if (context.postfilter_flags & kMpeg4DeblockLuma) DeblockPlane(context, picture.y, context.stride, width, height);
  if (!(context.postfilter_flags & kMpeg4DeblockChroma)) return;
  for (uint8_t* plane : {picture.cb, picture.cr})
    DeblockPlane(context, plane, context.stride / 2, width / 2, height / 2);
}

}  // namespace

void Mpeg4PadReference(const Mpeg4DecContext& context) {
  const Mpeg4FrameSet& frame = context.frame_current;
  PadPlane<kMpeg4Border>(frame.y, context.stride, context.coded_height);
  for (uint8_t* plane : {frame.cb, frame.cr}) {
    PadPlane<kMpeg4Border / 2>(plane, context.stride / 2, context.coded_height / 2);
  }
}

void Mpeg4OutputPicture(const Mpeg4DecContext& context, const Mpeg4FrameSet& picture, bool is_reference,
                        const PicturePlanes& planes) {
  const bool on_copy = context.postfilter_flags != 0 && is_reference;
  const Mpeg4FrameSet& shown = on_copy ? context.frame_aux : picture;
  if (on_copy) CopyPicture(shown, context.stride, picture, context.stride, context.coded_width, context.coded_height);
  Mpeg4PostFilter(context, shown);
  CopyPicture(planes, context.width, shown, context.stride, context.width, context.height);
}

}  // namespace tessel
