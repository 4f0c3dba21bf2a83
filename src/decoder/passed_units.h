// What a decoder leaves out in fast play, for those who go on in the middle of it: not everything can be sought.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>

#include "decoder/decode_queue.h"

namespace tessel {

class PassedUnits {
 public:
  void Add(const VideoUnit& unit);  // key frames too
  void Clear();

  // From the key frame on that a picture was decoded from. Empty when that is not here.
  std::deque<VideoUnit> TakeFrom(uint32_t stamp_ms);

 private:
  void DropBefore(std::deque<VideoUnit>::iterator unit);

  std::deque<VideoUnit> units_;  // the first one is a key frame
  size_t bytes_ = 0;
};

}  // namespace tessel
