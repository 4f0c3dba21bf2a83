// A module whose channels are served by stages that it makes on demand.
#pragma once

#include <memory>
#include <new>
#include <type_traits>
#include <utility>

#include "core/module/base_module.h"

namespace tessel {

template <class Stage>
class StageModule : public CBaseModule {
 public:
  using CBaseModule::CBaseModule;

  // The stage of a channel as it is now, or null. It stays alive as long as the caller holds it.
  std::shared_ptr<Stage> Get(uint32_t channel) {
    std::lock_guard lock(mutex_);
    return channel < kMaxChannels ? slots_[channel].stage : nullptr;
  }

  // The stage for what the channel's pin carries, made when it is missing; null while nothing is connected.
  std::shared_ptr<Stage> Need(uint32_t channel) {
    const uint32_t media_type = InputMediaType(channel);
    return media_type ? GetOrMake(channel, media_type) : nullptr;
  }

  // Calls an operation of the channel's stage, e.g. Call(kPinAudio, TQ_OK, &IRenderer::SetVolume, volume).
  // `missing` is the answer without a stage.
  template <class Result, class... Parameters, class... Arguments>
  Result Call(uint32_t channel, std::type_identity_t<Result> missing, Result (Stage::*operation)(Parameters...),
              Arguments&&... arguments) {
    if constexpr (std::is_same_v<Result, ResultCode>) {
      if (channel >= kMaxChannels) return TQ_ERR_PARAM;
    }
    const std::shared_ptr<Stage> stage = Get(channel);
    return stage ? (stage.get()->*operation)(std::forward<Arguments>(arguments)...) : missing;
  }

  template <class Action>
  void ForEach(Action action) {
    for (uint32_t channel = 0; channel < kMaxChannels; ++channel) {
      if (const std::shared_ptr<Stage> stage = Get(channel)) action(*stage, channel);
    }
  }

 protected:
  // The stage for what the pin carries. One that was made for something else goes first.
  std::shared_ptr<Stage> GetOrMake(uint32_t channel, uint32_t media_type) {
    std::shared_ptr<Stage> old;  // released behind the lock: ending a codec's threads takes time
    std::lock_guard lock(mutex_);
    Slot& slot = slots_[channel];
    if (slot.stage && slot.media_type == media_type) return slot.stage;
    old = std::move(slot.stage);
    try {
      slot.stage = Make(channel, media_type);
    } catch (const std::bad_alloc&) {
    }
    slot.media_type = media_type;
    if (slot.stage) SetUp(*slot.stage, channel, media_type);
    return slot.stage;
  }

  void DropStages() {
    std::array<Slot, kMaxChannels> old;
    std::lock_guard lock(mutex_);
    std::swap(old, slots_);
    DisconnectInputs();
  }

  virtual std::shared_ptr<Stage> Make(uint32_t channel, uint32_t media_type) = 0;
  virtual void SetUp(Stage& stage, uint32_t channel, uint32_t media_type) = 0;  // gives a new stage what was set before

 private:
  struct Slot {
    std::shared_ptr<Stage> stage;
    uint32_t media_type = 0;
  };
  std::array<Slot, kMaxChannels> slots_;
};

}  // namespace tessel
