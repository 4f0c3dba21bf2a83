// Finds the pictures at which decoding can begin. Not every intra picture is suitable, because those after it may refer
// to pictures before it.
#pragma once

#include "base/bytes/byte_reader.h"
#include "base/media/ids.h"

namespace tessel {

// Whether decoding can begin at an intra picture. ffprobe reports the same pictures as key frames. `picture` must
// extend into the first slice. `reference_frames` is the number in the last parameter set.
bool IsEntryPoint(CodecId codec, ByteSpan picture, uint32_t reference_frames);

}  // namespace tessel
