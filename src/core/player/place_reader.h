// Reads pictures anywhere in a file for a PlaceSearch. The caller must hold the turns of display and pump.
#pragma once

#include <functional>
#include <optional>
#include <utility>

#include "core/player/frame_reader.h"
#include "core/player/place_search.h"

namespace tessel {

class PlaceReader final : public IPlaceReader {
 public:
  using ValueOf = std::function<double(const ParsedFrameInfo&)>;
  PlaceReader(ModuleChain& chain, bool by_time, ValueOf value_of)
      : chain_(chain), by_time_(by_time), value_of_(std::move(value_of)) {}

  std::optional<double> ReadValueAt(double place) override;
  Found ReadOn(double limit) override;
  bool ReachesFrom(double place, double value) override;
  const ParsedFrameInfo& KeyFrame() const { return key_frame_; }  // the last one that ReadOn has found

 private:
  bool Move(double place);
  bool ReadNext();
  bool ReadFrame();

  ModuleChain& chain_;
  const bool by_time_;
  const ValueOf value_of_;
  std::optional<FrameReader> reader_;
  ParsedFrameInfo frame_;  // the last one that was read
  ParsedFrameInfo key_frame_;
};

}  // namespace tessel
