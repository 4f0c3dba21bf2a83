// Recognises the containers. Each function returns whether the bytes are a stream of its container. If so, it sets
// `found` to the format and codecs.
#pragma once

#include "base/bytes/byte_reader.h"
#include "source/media_probe.h"

namespace tessel {

bool ProbeNativeFormat(ByteSpan bytes, MediaHeader* found);  // also accepts a media header with nothing after it
bool ProbeTransportStream(ByteSpan bytes, MediaHeader* found);
bool ProbeProgramStream(ByteSpan bytes, MediaHeader* found);
bool ProbeAvi(ByteSpan bytes, MediaProbeResult* found);
bool ProbeRtp(ByteSpan packet, MediaHeader* found);  // also accepts any current media header

}  // namespace tessel
