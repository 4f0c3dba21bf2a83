// The units from which the picture on the screen and all after it are decoded. Slower play and steps go on in them when
// fast play, which may begin in the middle of a group, has left some out and the player cannot seek.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <optional>

#include "decoder/decode_queue.h"

namespace tessel {

class KeptUnits {
 public:
  void KeepFrom(std::optional<uint32_t> shown_ms) { shown_ms_ = shown_ms; }  // See IDecoder::KeepUnitsFrom.
  // Takes every unit in the order of the stream. Drops those of groups that are over on the screen.
  void Add(const VideoUnit& unit);
  void Clear();

  // All units from the key frame on that the picture with this stamp was decoded from. Empty when that key frame is not
  // here.
  std::deque<VideoUnit> TakeFrom(uint32_t stamp_ms);

 private:
  using Place = std::deque<VideoUnit>::iterator;
  Place FindKey(uint32_t stamp_ms);  // The last key frame up to that time; the end when there is none.
  void DropBefore(Place unit);

  std::optional<uint32_t> shown_ms_ = 0;  // KeepFrom may first be called after the first unit.
  std::deque<VideoUnit> units_;           // the first one is a key frame
  size_t bytes_ = 0;
};

}  // namespace tessel
