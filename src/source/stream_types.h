// What the stream_type of MPEG-2 systems says (ISO/IEC 13818-1, table 2-34, and what recorders put into the private
// range).
#pragma once

#include <cstdint>

#include "core/media/ids.h"

namespace tessel {

// None for types of another kind.
CodecId VideoCodecOf(uint8_t stream_type);
CodecId AudioCodecOf(uint8_t stream_type);

}  // namespace tessel
