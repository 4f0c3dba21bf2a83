// Passes finished pictures to the renderer and to the application's decode callback.
#pragma once

#include <atomic>
#include <cstdint>

#include "base/media/decoder.h"
#include "base/media/picture_pool.h"
#include "base/media/stage_owner.h"
#include "decoder/picture_cache.h"
#include "picture/deinterlace.h"

namespace tessel {

class PictureOutput {
 public:
  PictureOutput(IStageOwner& owner, uint32_t channel) : owner_(owner), channel_(channel) {}

  // Returns TQ_ERR_NO_ROOM if the renderer is full. The same picture must then be delivered again later. Any other
  // result is final.
  ResultCode Deliver(Picture* picture);
  // Returns the picture to a seek or step that is waiting for it. The result is valid until the next call of Deliver,
  // HandOut, RecallSurfaces or Reset.
  DecodedUnit HandOut(Picture picture);

  // Asks the renderer to release all surfaces of the hardware decoder. It cannot do so while it is showing one.
  void RecallSurfaces();
  // Asks again if the renderer has not released them yet. Until this returns true, no picture may be delivered.
  bool FinishRecall();
  void ReportFailure(const HardwareFault& fault);  // informs the application that the hardware decoder has failed

  // SetPlayMode and IsReverse are thread-safe.
  void SetPlayMode(PlayMode mode, uint32_t stamp_ms) { range_ = {mode, stamp_ms}; }
  bool IsReverse() const { return range_.load().mode == kPlayUpTo; }

  void Reset();  // called if the next picture does not follow the last one

 private:
  struct alignas(8) Range {  // aligned, so that its atomic needs no lock
    PlayMode mode = kPlayAll;
    uint32_t stamp_ms = 0;
  };

  bool IsWanted(uint32_t stamp_ms) const;
  ResultCode Send(const uint8_t* data, uint32_t size, const DecodedFrameRecord& record);
  PictureMemory ReadBack(const DecodedFrameRecord& record);
  PictureMemory Deinterlace(const DecodedFrameRecord& record);
  void RunDecodeCallback(const Picture& picture);

  IStageOwner& owner_;
  const uint32_t channel_;
  std::atomic<Range> range_{};
  bool connected_ = false;
  bool recalling_ = false;
  Deinterlacer deinterlacer_;
  PicturePool copy_pool_;  // memory for pictures that are deinterlaced or read back
  Picture handed_out_;
};

}  // namespace tessel
