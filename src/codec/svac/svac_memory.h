// A decoder and its buffers in the caller's block.
#pragma once

#include "codec/common/video_dec.h"

namespace tessel {

struct SvacDecoder;

// Enough for a block of any alignment. 0: the picture has no size, or would need 1 GiB.
uint32_t SvacMemorySize(const VideoDecParam& param);
// Null when the block is too small.
SvacDecoder* SvacCreateInBlock(const VideoDecParam& param);

}  // namespace tessel
