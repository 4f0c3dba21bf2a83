// The loop between pump and display that doubles the frame rate. It takes the pictures that the renderer diverts and
// sends them on to the display queue, each after one that is computed halfway between it and the one before.
#pragma once

#include <optional>

#include "base/media/picture_pool.h"
#include "base/os/memory.h"
#include "base/os/turn.h"
#include "core/player/module_chain.h"
#include "core/player/step_loop.h"
#include "picture/motion_flow/engine.h"

namespace tessel {

// The record of the picture between two others, without its storage.
DecodedFrameRecord HalfwayRecord(const DecodedFrameRecord& earlier, const DecodedFrameRecord& later);

class MotionFlowThread {
 public:
  MotionFlowThread(ModuleChain& chain, const PlayStatus& status)
      : chain_(chain), status_(status), loop_(chain.link.flow_bell) {}

  // For operations. These two expect that pump and display stand still. The thread runs no application code, so
  // whoever waits for it waits for one step at most.
  bool StartMotionFlowThread();
  void StopMotionFlow();
  bool IsOn() const { return work_.has_value(); }
  Turn& GetTurn() { return turn_; }

 private:
  struct Work {
    MotionFlowParam size;  // of the engine
    AlignedBytes engine_memory;
    MotionFlowContext* engine = nullptr;
    PicturePool pool;
    std::optional<DecodedFrameRecord> earlier;  // with its storage
    bool halfway_queued = false;                // before the oldest diverted picture, which is `earlier` already
  };

  Ms MotionFlowLoop();
  bool Suits(const DivertedPicture& picture) const;
  bool MotionFlowInterpolate(const DivertedPicture& picture);
  std::optional<DecodedFrameRecord> Keep(const DivertedPicture& picture);
  bool PrepareEngine(const DecodedFrameRecord& record);

  ModuleChain& chain_;
  const PlayStatus& status_;
  Turn turn_;
  std::optional<Work> work_;  // while the thread exists, and its alone
  StepLoop loop_;
};

}  // namespace tessel
