// Fills the borders of reference pictures, and copies decoded pictures to the caller.
#pragma once

#include "codec/mpeg4/mpeg4_context.h"

namespace tessel {

// Fills the borders of frame_current.
void Mpeg4PadReference(const Mpeg4DecContext& context);

// Copies `picture` to the caller's planes, and applies the post-filter if it is on. References themselves are not
// filtered.
void Mpeg4OutputPicture(const Mpeg4DecContext& context, const Mpeg4FrameSet& picture, bool is_reference,
                        const PicturePlanes& planes);

}  // namespace tessel
