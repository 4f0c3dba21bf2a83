// JPEG pictures travel in RTP without their header (RFC 2435).
#pragma once

#include "splitter/rtp/rtp_frame.h"

namespace tessel {

bool AppendJpegPayload(ByteSpan payload, const DescriptorTrackInfo& info, RtpFrame* frame);

}  // namespace tessel
