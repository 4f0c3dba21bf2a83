// Where decoding can begin. An intra picture alone is not enough: those after it may refer to pictures before it.
#pragma once

#include "base/bytes/byte_reader.h"
#include "base/media/ids.h"

namespace tessel {

// Of an intra picture, which ffprobe then calls a key frame. `picture` is its beginning, up to the first slice;
// `reference_frames` is what the last parameter set has told.
bool IsEntryPoint(CodecId codec, ByteSpan picture, uint32_t reference_frames);

}  // namespace tessel
