// Passes queued sound on to the audio output, together with the time at which it matches the pictures. The caller must
// hold the display's turn.
#pragma once

#include <optional>

#include "core/player/display_clock.h"
#include "core/player/module_chain.h"
#include "core/player/play_status.h"

namespace tessel {

class SoundPacer {
 public:
  SoundPacer(ModuleChain& chain, const PlayStatus& status, const DisplayClock& clock)
      : chain_(chain), status_(status), clock_(clock) {}

  // Passes on all sound that is due soon. Returns how long to wait before the next call.
  Ms Play(Ms now);
  // Must be called after a jump, and when the pictures catch up after a delay.
  void OnStall();

 private:
  bool HasPictures();
  Ms TimedAudio(uint32_t stamp_ms, Ms until_due, Ms now);
  Ms AudioCatchUp(uint32_t stamp_ms);
  Ms Output(std::optional<Ms> due);

  ModuleChain& chain_;
  const PlayStatus& status_;
  const DisplayClock& clock_;
  bool stalled_ = false;           // true while late blocks may be dropped
  std::optional<Ms> since_stall_;  // when the first block after the stall was handled
};

}  // namespace tessel
