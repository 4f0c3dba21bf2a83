// Looks through every access unit before libavcodec gets it: refuses what must not reach it, and changes the SPS so
// that each picture comes out with its own unit.
#pragma once

#include <cstdint>
#include <vector>

#include "codec/hevc/picture_tracker.h"

namespace tessel {

struct FilteredUnit {
  std::vector<uint8_t> bytes;  // for libavcodec; empty when it must not see the unit
  TrackedPicture picture;
  bool unreferenced = false;  // no other picture may refer to it
};

class UnitFilter {
 public:
  UnitFilter(int32_t width, int32_t height) : tracker_(width, height) {}

  // Reuses the memory of `out`.
  void Filter(ByteSpan unit, FilteredUnit& out);
  const HevcPpsStore& Ppss() const { return tracker_.Ppss(); }

 private:
  PictureTracker tracker_;
};

}  // namespace tessel
