// Keeps the units from which the picture on the screen and all later ones are decoded, up to 32 MB. Fast play may begin
// to skip pictures in the middle of a group. When play slows down or a step follows, a player that cannot seek decodes
// the skipped pictures from these units.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <optional>

#include "decoder/decode_queue.h"

namespace tessel {

class KeptUnits {
 public:
  void KeepFrom(std::optional<uint32_t> shown_ms) { shown_ms_ = shown_ms; }  // see IDecoder::KeepUnitsFrom
  // Must be called for every unit, in stream order. At a key frame, drops the groups that have been shown.
  void Add(const VideoUnit& unit);
  void Clear();

  // Removes all units. Returns the key frame from which the picture with this stamp is decoded, and all units after it,
  // or nothing if that key frame is no longer kept.
  std::deque<VideoUnit> TakeFrom(uint32_t stamp_ms);

 private:
  using Place = std::deque<VideoUnit>::iterator;
  Place FindKey(uint32_t stamp_ms);  // returns the last key frame up to that time, or the end
  void DropBefore(Place unit);

  std::optional<uint32_t> shown_ms_ = 0;  // not empty, because the first unit may arrive before KeepFrom is called
  std::deque<VideoUnit> units_;           // begins with a key frame
  size_t bytes_ = 0;
};

}  // namespace tessel
