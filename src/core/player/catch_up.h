// Brings a live view that was held up back to its camera: it shows only the newest picture there is until nothing waits
// any more, and then begins anew. Belongs to the display's turn.
#pragma once

#include <cstdint>

#include "core/player/display_clock.h"
#include "core/player/play_status.h"

namespace tessel {

class CatchUp {
 public:
  // What lies between the camera and the screen.
  class Queues {
   public:
    struct Pictures {
      uint32_t shown_stamp_ms = 0;  // of the one on the screen; the container's own
      uint32_t next_stamp_ms = 0;   // as the display's clock knows it
      uint32_t queued = 0;          // nodes of the display queue
      uint32_t free = 0;
    };
    virtual bool Look(Pictures* pictures) = 0;  // false while none was shown
    virtual bool LeaveOutPicture() = 0;         // the next one; false when it is the newest
    virtual bool ShowPicture() = 0;             // false when there is none
    virtual bool HasUnreadInput() = 0;
    virtual void DropSound() = 0;  // all that is not heard yet

   protected:
    ~Queues() = default;
  };

  CatchUp(Queues& queues, const PlayStatus& status, LatencyControl& latency, DisplayClock& clock)
      : queues_(queues), status_(status), latency_(latency), clock_(clock) {}

  bool IsNeeded();  // to be asked in every step of the display, paused or not
  // In place of showing the next picture at its time. Answers how long there will be nothing to do.
  Ms Step(Ms since_last_picture);

 private:
  Queues& queues_;
  const PlayStatus& status_;
  LatencyControl& latency_;
  DisplayClock& clock_;
};

}  // namespace tessel
