// Connects a stage to the rest of the player. The modules implement this interface, and so do the stand-ins that tests
// use.
#pragma once

#include <cstdint>
#include <memory>

#include "base/media/callbacks.h"
#include "base/media/settings.h"
#include "base/media/units.h"
#include "base/os/bell.h"
#include "base/os/result_code.h"

namespace tessel {

class CStreamBuffer;

class IStageOwner {
 public:
  virtual ~IStageOwner() = default;

  // Passes a unit to the next stage and returns its result, or TQ_ERR_ORDER if the pin is not connected.
  virtual ResultCode Deliver(uint32_t pin, const uint8_t* data, uint32_t length, const UnitInfo& info) = 0;
  // Announces what will pass through the pin: a SystemFormat, a CodecId or a RendererKind. If the value has changed,
  // the next module replaces its stage for this pin.
  virtual ResultCode ConnectPin(uint32_t pin, uint32_t media_type) = 0;
  virtual uint32_t InputMediaType(uint32_t channel) = 0;  // 0 if there is no input pin

  virtual PlayerHandle Handle() = 0;
  virtual PlayerCallbacks& Callbacks() = 0;
  virtual const SharedSettings& Settings() = 0;
  // Returns the bell that wakes the player's loops. A stage rings it when a codec has finished or a picture was taken.
  virtual Bell& PlayerBell() = 0;

  // Returns the buffer between input and splitter, for sources. Creates it on first use. Null if memory runs out.
  virtual std::shared_ptr<CStreamBuffer> StreamBuffer(uint32_t /*channel*/) { return nullptr; }
  // Called by renderers when the display queue has room again.
  virtual void OnPictureTaken() { PlayerBell().Ring(); }
  // Called by renderers when the frame interval changes.
  virtual void OnFrameInterval(uint32_t /*interval_ms*/) {}
};

}  // namespace tessel
