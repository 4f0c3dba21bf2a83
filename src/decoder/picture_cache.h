// Brings pictures from decoding order into display order.
#pragma once

#include <cstdint>
#include <vector>

#include "core/media/decoded_frame.h"
#include "decoder/picture_pool.h"

namespace tessel {

// A decoded picture on its way out, in memory of its own.
struct Picture {
  PictureMemory memory;  // packed YV12; empty: its unit gave none, but it was counted
  DecodedFrameRecord record;
  uint32_t interval_ms = 40;
  std::vector<uint8_t> watermark;
  uint32_t sequence = 0;       // all pictures of a lower one are shown earlier
  uint32_t reorder_depth = 0;  // pictures that may wait for an earlier one, from this picture on
};

class CPictureCache {
 public:
  void Put(Picture picture);
  // The picture with the smallest stamp, once no earlier one can come: more are held than may wait, or `at_end`. It
  // stays until Pop. Null: none yet.
  Picture* Get(bool at_end);
  Picture Pop();
  void Clear() { held_.clear(); }
  bool IsEmpty() const { return held_.empty(); }

 private:
  std::vector<Picture> held_;  // in display order
  uint32_t depth_ = 0;
  uint32_t newest_sequence_ = 0;
};

}  // namespace tessel
