// What program and transport streams are read with.
#pragma once

#include <cstddef>

#include "splitter/mpeg2/frame_assembler.h"

namespace tessel {

class Demuxer {
 public:
  struct Step {
    size_t consumed = 0;              // of the bytes given; offer the rest again with what follows it
    AssembledFrame* frame = nullptr;  // stays until the next call
    bool damaged = false;             // something was lost here; call again, as after a frame
  };

  virtual ~Demuxer() = default;

  // Reads on until a frame is complete or something is damaged; neither means that more bytes are needed.
  Step Parse(ByteSpan bytes, TrackChoice choice) {
    frames_.Release();
    Step step;
    while (ReadPacket(bytes.subspan(step.consumed), choice, &step)) {
    }
    return step;
  }
  // At the end of the data: the frames that no further packet completes, one a call, null when there are no more.
  AssembledFrame* Flush() {
    frames_.Release();
    return frames_.TakeOldest();
  }
  void DropFrames() { frames_.DropFrames(); }
  // Other bytes follow than those expected. What is known of the streams stays.
  virtual void Reset() { frames_.DropFrames(); }
  // The program is known and has no pictures.
  bool IsSoundOnly() const { return frames_.HasMap() && !frames_.HasVideo(); }

 protected:
  // Adds to step->consumed what it read. False when the step is over.
  virtual bool ReadPacket(ByteSpan bytes, TrackChoice choice, Step* step) = 0;

  FrameAssembler frames_;
};

}  // namespace tessel
