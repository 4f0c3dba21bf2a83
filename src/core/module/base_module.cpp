#include "core/module/base_module.h"

namespace tessel {

ResultCode CBaseModule::Deliver(uint32_t pin, const uint8_t* data, uint32_t length, const UnitInfo& info) {
  CBaseOutput* const output = GetOutputPin(pin);
  return output ? output->Deliver(data, length, info) : TQ_ERR_ORDER;
}

ResultCode CBaseModule::ConnectPin(uint32_t pin, MediaType media_type) {
  CBaseOutput* const output = GetOutputPin(pin);
  CBaseInput* const input = next_ ? next_->GetInputPin(pin) : nullptr;
  if (!output || !input) return TQ_ERR_ORDER;
  output->SetMediaType(media_type);
  input->SetMediaType(media_type);
  output->Connect(input);
  return TQ_OK;
}

MediaType CBaseModule::InputMediaType(uint32_t channel) {
  const CBaseInput* const input = GetInputPin(channel);
  return input ? input->GetMediaType() : 0;
}

void CBaseModule::DisconnectPins() {
  for (CBaseOutput& output : outputs_) {
    output.Connect(nullptr);
    output.SetMediaType(0);
    if (CBaseInput* const input = GetInputPin(output.GetIndex())) input->SetMediaType(0);
  }
}

}  // namespace tessel
