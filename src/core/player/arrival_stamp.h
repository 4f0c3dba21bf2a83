// Finds a video stamp in live bytes as they come in, without parsing the stream.
#pragma once

#include <cstdint>
#include <optional>

#include "core/bytes/byte_reader.h"
#include "core/media/media_info.h"

namespace tessel {

// Milliseconds, wrapping as the container's stamps do; nothing when the bytes hold no whole video stamp.
std::optional<uint32_t> FindArrivalStamp(ByteSpan bytes, const _TQ_MEDIA_INFO_& info);

}  // namespace tessel
