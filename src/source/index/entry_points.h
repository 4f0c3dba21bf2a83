// Finds the pictures at which decoding can begin. Not every intra picture is suitable, because pictures after it may
// refer to ones before it.
#pragma once

#include "base/bytes/byte_reader.h"
#include "base/media/ids.h"

namespace tessel {

// Whether decoding can begin at an intra picture. ffprobe reports the same pictures as key frames. `picture` must
// extend into the first slice. `reference_frames` is max_num_ref_frames in the last H.264 sequence parameter set.
bool IsEntryPoint(CodecId codec, ByteSpan picture, uint32_t reference_frames);

}  // namespace tessel
