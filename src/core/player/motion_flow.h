// The loop between pump and display that doubles the frame rate. It takes the pictures that the renderer diverts,
// computes another one halfway between two successive pictures where possible, and passes all of them on to the display
// queue.
#pragma once

#include <optional>

#include "base/media/picture_pool.h"
#include "base/os/memory.h"
#include "base/os/turn.h"
#include "core/player/module_chain.h"
#include "core/player/step_loop.h"
#include "picture/motion_flow/engine.h"

namespace tessel {

// Returns the record of the picture halfway between two others, without storage.
DecodedFrameRecord HalfwayRecord(const DecodedFrameRecord& earlier, const DecodedFrameRecord& later);

class MotionFlowThread {
 public:
  MotionFlowThread(ModuleChain& chain, const PlayStatus& status)
      : chain_(chain), status_(status), loop_(chain.link.flow_bell) {}

  // Pump and display must not run a step while StartMotionFlowThread or StopMotionFlow is called. The thread runs no
  // application code, so stopping it takes no longer than one step.
  bool StartMotionFlowThread();
  void StopMotionFlow();
  bool IsOn() const { return work_.has_value(); }
  Turn& GetTurn() { return turn_; }

 private:
  struct Work {
    MotionFlowParam size;  // the picture size for which the engine was created
    AlignedBytes engine_memory;
    MotionFlowContext* engine = nullptr;
    PicturePool pool;
    std::optional<DecodedFrameRecord> earlier;  // the earlier picture of the next pair, with its storage
    // True once the picture halfway to the oldest diverted one has been queued. `earlier` is then that oldest one.
    bool halfway_queued = false;
  };

  Ms MotionFlowLoop();
  bool Suits(const DecodedFrameRecord& record) const;
  bool MotionFlowInterpolate(const DecodedFrameRecord& picture);
  bool PrepareEngine(const DecodedFrameRecord& record);

  ModuleChain& chain_;
  const PlayStatus& status_;
  Turn turn_;
  std::optional<Work> work_;  // set while the thread runs; only that thread uses the contents
  StepLoop loop_;
};

}  // namespace tessel
