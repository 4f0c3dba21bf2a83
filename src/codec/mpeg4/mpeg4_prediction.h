// Motion compensation, which writes macroblocks into frame_current (ISO/IEC 14496-2 7.6, 7.7.2).
#pragma once

#include "codec/mpeg4/mpeg4_context.h"

namespace tessel {

// How a macroblock is predicted from one reference. Every vector is valid, because the edge samples are repeated
// outside the picture.
struct Mpeg4Motion {
  enum Shape : uint8_t { kWhole, kBlocks, kFields };

  Mpeg4MbVectors vectors{};  // kWhole uses only the first
  Shape shape = kWhole;
  bool from_bottom_field[2] = {};  // whether the top and the bottom field are predicted from a bottom field
};

void Mpeg4PredictMb(const Mpeg4DecContext& context, const Mpeg4MbCursor& at, const Mpeg4Motion& motion,
                    const Mpeg4FrameSet& reference);

// Predicts a macroblock as the average of both references, for interpolated and direct macroblocks of a B-VOP.
void Mpeg4PredictInterpolatedMb(const Mpeg4DecContext& context, const Mpeg4MbCursor& at, const Mpeg4Motion& forward,
                                const Mpeg4Motion& backward);

// Copies `count` adjacent macroblocks from the reference.
void Mpeg4CopyMbs(const Mpeg4DecContext& context, const Mpeg4MbCursor& first, int count,
                  const Mpeg4FrameSet& reference);

}  // namespace tessel
