// Session descriptions (SDP, RFC 4566) of live RTP streams.
#pragma once

#include <string_view>

#include "core/media/media_header.h"

namespace tessel {

// Takes the codecs of the first two audio and video descriptions into the header. False when they name none.
bool ParseSessionDescription(std::string_view text, MediaHeader* header);

}  // namespace tessel
