// How many decoded pictures of an H.264 stream may wait for one that is shown earlier.
#pragma once

#include <cstdint>
#include <optional>

#include "core/bytes/byte_reader.h"

namespace tessel {

// max_num_reorder_frames of a sequence parameter set, which comes without its NAL header. None when the set does not
// tell, or is damaged.
std::optional<uint32_t> ReadH264ReorderDepth(ByteSpan sequence);

}  // namespace tessel
