#include "decoder/layered_stream.h"

#include "base/bytes/annex_b.h"

namespace tessel {

PictureLayer FindLayer(ByteSpan unit) {
  // The NAL headers that the two layers use: one byte in H.264, two in H.265.
  for (size_t at = FindNal4(unit); at != kNoStartCode && at + 2 < unit.size(); at = FindNal4(unit, at)) {
    const uint32_t header = LoadBe16(unit.data() + at);
    if (header >> 8 == 0x21 || header == 0x0203) return kLayerSkippable;
    if (header >> 8 == 0x41 || header == 0x0202) return kLayerNeeded;
  }
  return kLayerUnknown;
}

}  // namespace tessel
