// The base of the four modules that form a player's chain: CSource -> CSplitter -> CDecoder -> CRenderer. Output pin i
// of a module is connected to input pin i of the next one.
#pragma once

#include <array>
#include <mutex>

#include "base/media/stage_owner.h"
#include "core/module/pin.h"
#include "core/module/player_link.h"

namespace tessel {

class IModule {
 public:
  virtual ~IModule() = default;

  // Both functions return null if there is no such channel. The source module has no input pins at all.
  virtual CBaseInput* GetInputPin(uint32_t index) = 0;
  virtual CBaseOutput* GetOutputPin(uint32_t index) = 0;
};

class CBaseModule : public IModule, public IStageOwner {
 public:
  explicit CBaseModule(PlayerLink& player) : player_(player) {}

  void SetNextModule(IModule* next) { next_ = next; }
  CBaseOutput* GetOutputPin(uint32_t index) final { return index < kMaxChannels ? &outputs_[index] : nullptr; }

  ResultCode Deliver(uint32_t pin, const uint8_t* data, uint32_t length, const UnitInfo& info) final;
  ResultCode ConnectPin(uint32_t pin, MediaType media_type) final;
  MediaType InputMediaType(uint32_t channel) final;
  PlayerHandle Handle() final { return player_.handle; }
  PlayerCallbacks& Callbacks() final { return player_.callbacks; }
  const SharedSettings& Settings() final { return player_.settings; }
  Bell& PlayerBell() final { return player_.pump_bell; }
  void OnPictureTaken() final {
    player_.pump_bell.Ring();
    player_.flow_bell.Ring();
  }
  void OnFrameInterval(uint32_t interval_ms) final { player_.on_frame_interval(interval_ms); }

 protected:
  void DisconnectPins();

  PlayerLink& player_;
  // Guards the stages. It is held while a stage is created or dropped, or while its pointer is copied, but never while
  // data is passed on. It is recursive because a stage that is being created may call its owner.
  std::recursive_mutex mutex_;

 private:
  IModule* next_ = nullptr;
  std::array<CBaseOutput, kMaxChannels> outputs_ = MakePins<CBaseOutput>();
};

}  // namespace tessel
