#include "core/module/base_module.h"

namespace tessel {

ResultCode CBaseModule::Deliver(uint32_t pin, const uint8_t* data, uint32_t length, const UnitInfo& info) {
  if (!next_ || pin >= kMaxChannels) return TQ_ERR_ORDER;
  const uint32_t media_type = next_->input_types_[pin];
  return media_type ? next_->Receive(pin, media_type, data, length, info) : TQ_ERR_ORDER;
}

ResultCode CBaseModule::ConnectPin(uint32_t pin, uint32_t media_type) {
  if (!next_ || pin >= kMaxChannels) return TQ_ERR_ORDER;
  next_->input_types_[pin] = media_type;
  return TQ_OK;
}

uint32_t CBaseModule::InputMediaType(uint32_t channel) {
  return channel < kMaxChannels ? input_types_[channel].load() : 0;
}

void CBaseModule::DisconnectInputs() {
  for (auto& type : input_types_) type = 0;
}

}  // namespace tessel
