// Where decoding can begin. An intra picture alone is not enough: those behind it may refer to pictures before it.
#pragma once

#include "core/bytes/byte_reader.h"
#include "core/media/ids.h"

namespace tessel {

// Of an intra picture, which ffprobe then calls a key frame. `picture` is its beginning, up to the first slice.
bool IsEntryPoint(CodecId codec, ByteSpan picture);

// Of other pictures: whether the last key frame is all that it refers to. Some recorders mark their streams so.
bool NeedsOnlyKeyFrame(ByteSpan picture);

}  // namespace tessel
