// Detects that the decoder of a live view is too slow for its camera: it is always busy, and the view is late.
#pragma once

#include <optional>

#include "core/player/play_status.h"

namespace tessel {

class SlowDecoder {
 public:
  // Must be called in every step of the display. `busy` says that input is waiting for the decoder, and `late` that the
  // view is far behind its camera.
  void OnDisplayStep(Ms now, bool busy, bool late);

  bool IsTooSlow() const { return last_too_slow_.has_value(); }

 private:
  std::optional<Ms> last_idle_;
  std::optional<Ms> last_too_slow_;  // empty if the decoder is fast enough
};

}  // namespace tessel
