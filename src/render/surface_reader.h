// Reads a queued picture, which is either bytes in memory or a surface of a hardware decoder.
#pragma once

#include "base/media/frame_queue.h"
#include "platform/video_output.h"

namespace tessel {

VideoSurface* SurfaceOf(const FrameNode& frame);  // null for a picture in memory

// Sets `picture` to the picture of a frame, without padding: its own bytes, or a copy of its surface in `buffer`.
// Returns TQ_ERR_PARAM if the surface can't be read or is smaller than the picture.
ResultCode GetPicture(const FrameNode& frame, NodeBuffer* buffer, const uint8_t** picture);

}  // namespace tessel
