// Joins the two fields of a frame that come in units of their own. It decides which two belong together. The decoder
// tells it of every unit that it accepts, before anything else is decided about the unit.
#pragma once

#include <optional>

#include "decoder/decode_queue.h"

namespace tessel {

class FieldJoiner {
 public:
  // The field that waits, when the unit that comes now is not its partner: half of its frame never came.
  std::optional<VideoUnit> TakeLone(const VideoUnit& next);
  // Two fields go on as one unit, under the record of the first. False: the unit is a first field and waits here.
  bool Join(VideoUnit* unit);
  void Reset() { first_.reset(); }

 private:
  std::optional<VideoUnit> first_;  // A first field that waits for the second one.
};

}  // namespace tessel
