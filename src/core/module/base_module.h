// A player's chain is four modules: CSource -> CSplitter -> CDecoder -> CRenderer. Output pin i of a module leads to
// input pin i of the next one; a unit's whole way is one chain of calls on the producer's thread.
#pragma once

#include <array>
#include <atomic>
#include <mutex>

#include "core/media/stage_owner.h"
#include "core/module/player_link.h"

namespace tessel {

class CBaseModule : public IStageOwner {
 public:
  explicit CBaseModule(PlayerLink& player) : player_(player) {}
  CBaseModule(const CBaseModule&) = delete;
  CBaseModule& operator=(const CBaseModule&) = delete;

  void SetNextModule(CBaseModule* next) { next_ = next; }

  ResultCode Deliver(uint32_t pin, const uint8_t* data, uint32_t length, const UnitInfo& info) final;
  ResultCode ConnectPin(uint32_t pin, uint32_t media_type) final;
  uint32_t InputMediaType(uint32_t channel) final;
  PlayerHandle Handle() final { return player_.handle; }
  PlayerCallbacks& Callbacks() final { return player_.callbacks; }
  Bell& PlayerBell() final { return player_.bell; }
  void OnFrameInterval(uint32_t interval_ms) final { player_.on_frame_interval(interval_ms); }

 protected:
  // A unit from the module before. `media_type` says what the pin carries and is never 0.
  virtual ResultCode Receive(uint32_t channel, uint32_t media_type, const uint8_t* data, uint32_t length,
                             const UnitInfo& info) = 0;
  void DisconnectInputs();

  // Held to copy a stage out, to store a setting and pass it on, and to make and set up a stage; never while data
  // travels. Recursive: a stage that is being set up may ask its owner.
  std::recursive_mutex mutex_;

 private:
  PlayerLink& player_;
  CBaseModule* next_ = nullptr;
  std::array<std::atomic<uint32_t>, kMaxChannels> input_types_{};  // 0: not connected
};

}  // namespace tessel
