// H.264 through libtarnel.so: its pictures are surfaces of a graphics card.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "decoder/libraries/video_library.h"

namespace tessel {

// TQ_ERR_ORDER when the library or one of its entries is missing, TQ_ERR_NOT_SUPPORTED when it cannot decode here.
ResultCode ProbeHardwareDecoding();

// Null when the library cannot be loaded. Each instance is told the window of its moment.
std::unique_ptr<VideoLibrary> MakeHardwareLibrary(const std::atomic<uintptr_t>& window);

}  // namespace tessel
