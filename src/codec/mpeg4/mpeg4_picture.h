// What is done to a whole picture once its macroblocks are decoded.
#pragma once

#include "codec/mpeg4/mpeg4_context.h"

namespace tessel {

// Fills the borders of frame_current.
void Mpeg4PadReference(const Mpeg4DecContext& context);

// Copies `picture` to the caller's planes, through the post-filter if that is on. References stay unfiltered.
void Mpeg4OutputPicture(const Mpeg4DecContext& context, const Mpeg4FrameSet& picture, bool is_reference,
                        const PicturePlanes& planes);

}  // namespace tessel
