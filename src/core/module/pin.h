// Pins are the two ends of a connection between modules. A unit is passed on by a plain function call on the producer's
// thread.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <utility>

#include "base/media/units.h"
#include "base/os/result_code.h"

namespace tessel {

using MediaType = uint32_t;  // what a connection carries: a SystemFormat, CodecId or RendererKind; 0 if not yet known

class CBasePin {
 public:
  explicit CBasePin(uint32_t index) : index_(index) {}

  uint32_t GetIndex() const { return index_; }  // the number of the channel
  MediaType GetMediaType() const { return media_type_; }
  void SetMediaType(MediaType media_type) { media_type_ = media_type; }

 private:
  const uint32_t index_;
  std::atomic<MediaType> media_type_{0};
};

// Passes each unit to the stage of its channel. The module creates that stage according to the media type.
class CBaseInput : public CBasePin {
 public:
  using CBasePin::CBasePin;
  virtual ~CBaseInput() = default;

  virtual ResultCode Receive(const uint8_t* data, uint32_t length, const UnitInfo& info) = 0;
};

class CBaseOutput : public CBasePin {
 public:
  using CBasePin::CBasePin;

  void Connect(CBaseInput* input) { input_ = input; }  // passing null disconnects the pin
  ResultCode Deliver(const uint8_t* data, uint32_t length, const UnitInfo& info) {
    CBaseInput* const input = input_;
    return input ? input->Receive(data, length, info) : TQ_ERR_ORDER;
  }

 private:
  std::atomic<CBaseInput*> input_{nullptr};
};

// Creates one pin for each channel, as Pin(module..., index). The pins live as long as their module, so no thread can
// be left with a dangling pointer to one.
template <class Pin, class... Module>
std::array<Pin, kMaxChannels> MakePins(Module&... module) {
  const auto make = [&](uint32_t index) { return Pin(module..., index); };
  return [&]<uint32_t... kIndex>(std::integer_sequence<uint32_t, kIndex...>) {
    return std::array<Pin, kMaxChannels>{make(kIndex)...};
  }
  (std::make_integer_sequence<uint32_t, kMaxChannels>());
}

}  // namespace tessel
