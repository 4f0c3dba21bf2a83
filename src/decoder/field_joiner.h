// Joins the two fields of a frame if they arrive in separate units, and decides which fields belong together. Every
// unit that the decoder accepts passes through here first.
#pragma once

#include <optional>

#include "decoder/decode_queue.h"

namespace tessel {

class FieldJoiner {
 public:
  // Returns the waiting first field if its second field was lost, which is the case if the next unit is not that field.
  std::optional<VideoUnit> TakeLone(const VideoUnit& next);
  // Joins a second field with the waiting first one. The frame gets the record of the first field. Returns false for a
  // first field, which then waits here. Other units stay unchanged.
  bool Join(VideoUnit* unit);
  void Reset() { first_.reset(); }

 private:
  std::optional<VideoUnit> first_;  // a first field that is waiting for the second one
};

}  // namespace tessel
