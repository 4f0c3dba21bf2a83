// H.264 through libtarnel.so: its pictures are surfaces of a graphics card. A surface travels as the `storage` of its
// record, whose deleter returns it from any thread and keeps the library loaded until then.
#pragma once

#include <memory>

#include "base/media/settings.h"
#include "decoder/libraries/video_library.h"

namespace tessel {

// TQ_ERR_ORDER when the library or one of its entries is missing, TQ_ERR_NOT_SUPPORTED when it cannot decode here.
ResultCode ProbeHardwareDecoding();

// Null when the library cannot be loaded. Each instance is told the window that region 0 has then.
std::unique_ptr<VideoLibrary> MakeHardwareLibrary(const SharedSettings& settings);

}  // namespace tessel
