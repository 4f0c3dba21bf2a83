// Brings a live view back to real time after it has fallen behind. Shows only the newest picture until all queues are
// empty. The next picture then becomes the anchor of the display's clock. The caller must hold the display's turn.
#pragma once

#include <cstdint>

#include "core/player/display_clock.h"
#include "core/player/play_status.h"

namespace tessel {

class CatchUp {
 public:
  // The queues between the camera and the screen.
  class Queues {
   public:
    struct Pictures {
      uint32_t shown_stamp_ms = 0;  // the container's own stamp of the picture on the screen
      // The next picture's stamp in the time of DisplayClock, which the splitter keeps continuous.
      uint32_t next_stamp_ms = 0;
      uint32_t queued = 0;  // used nodes of the display queue
      uint32_t free = 0;    // unused nodes
    };
    virtual bool GetPictures(Pictures* pictures) = 0;  // returns false if no picture has been shown yet
    virtual bool SkipPicture() = 0;  // drops the next picture; returns false if it must stay, as the newest one must
    virtual bool ShowPicture() = 0;  // returns false if no picture is queued
    virtual bool HasUnreadInput() = 0;
    virtual void DropSound() = 0;  // drops all sound that has not been played yet

   protected:
    ~Queues() = default;
  };

  CatchUp(Queues& queues, const PlayStatus& status, LatencyControl& latency, DisplayClock& clock)
      : queues_(queues), status_(status), latency_(latency), clock_(clock) {}

  // Whether the view must catch up. The display must call this in every step of a live view, even while paused.
  bool IsNeeded();
  // Replaces the display's normal step while the view is behind. Returns the time until the next step.
  Ms Step(Ms since_last_picture);

 private:
  Queues& queues_;
  const PlayStatus& status_;
  LatencyControl& latency_;
  DisplayClock& clock_;
};

}  // namespace tessel
