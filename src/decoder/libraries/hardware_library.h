// Decodes H.264 with libtarnel.so, whose pictures are surfaces of a graphics card. A surface is passed on as the
// `storage` of its record. The deleter of `storage` returns the surface, on any thread, and keeps the library loaded
// until then.
#pragma once

#include <memory>

#include "base/media/settings.h"
#include "decoder/libraries/video_library.h"

namespace tessel {

// Returns TQ_ERR_ORDER if the library or one of its functions is missing, and TQ_ERR_NOT_SUPPORTED if the library
// cannot decode on this computer.
ResultCode ProbeHardwareDecoding();

// Returns null if the library cannot be loaded. Each codec instance gets the window that region 0 has when the instance
// is created.
std::unique_ptr<VideoLibrary> MakeHardwareLibrary(const SharedSettings& settings);

}  // namespace tessel
