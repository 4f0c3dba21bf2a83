// Prepares each access unit for libavcodec. Removes what must not reach it, changes the SPS so that pictures are
// returned in decoding order, and pads the slices so that truncated ones are detected.
#pragma once

#include <cstdint>
#include <vector>

#include "codec/hevc/picture_tracker.h"

namespace tessel {

struct FilteredUnit {
  std::vector<uint8_t> bytes;  // what to send to libavcodec; empty if the unit is dropped
  TrackedPicture picture;
  bool unreferenced = false;  // no other picture can refer to this one
};

// Filters one access unit into `out`, whose memory is reused.
void FilterUnit(ByteSpan unit, PictureTracker& tracker, FilteredUnit& out);

}  // namespace tessel
