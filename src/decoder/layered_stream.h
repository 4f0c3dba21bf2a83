// Layered streams have few key frames. Between them stand pictures that refer to the last key frame alone, and others
// that refer to whatever came before them and may be skipped up to the next one of the first kind.
#pragma once

#include <cstdint>

#include "base/bytes/byte_reader.h"

namespace tessel {

// The picture kinds of a layered stream.
enum PictureLayer : uint32_t { kLayerUnknown = 0, kLayerKey = 1, kLayerSkippable = 2, kLayerNeeded = 3 };

// Of a picture that is no key frame; unknown when nothing in it tells.
PictureLayer FindLayer(ByteSpan unit);

}  // namespace tessel
