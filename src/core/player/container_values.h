// Converts a container's stamps and frame numbers to times and numbers that count from the recording's first picture.
// What the splitter counts depends on the pictures that it has read so far.
//
// Stamps start at 0 again after some hours, so the same stamp may occur several times in a long recording. The
// picture's date, or a time near its own, then tells which time is meant.
#pragma once

#include <cstdint>
#include <optional>

#include "core/player/module_chain.h"

namespace tessel {

class ContainerValues {
 public:
  explicit ContainerValues(ModuleChain& chain);

  int64_t TimeOf(const ParsedFrameInfo& frame) const;  // negative if the stamps have started over
  int64_t TimeOf(uint32_t stamp_ms) const;             // that of sound, which has no date
  int64_t TimeOf(const _TQ_SYSTEM_TIME_& date) const;
  int32_t NumberOf(const ParsedFrameInfo& frame) const;
  // Replaces the time and number that the splitter has counted.
  ParsedFrameInfo Recount(ParsedFrameInfo frame) const;

  int64_t duration_ms() const { return duration_ms_; }
  int64_t wrap_ms() const { return wrap_ms_; }  // the time after which stamps start at 0 again

  bool stamps_repeat() const { return stamps_repeat_; }
  void set_stamps_repeat(bool repeat) { stamps_repeat_ = repeat; }
  // Sets a time near that of the next picture or sound, or forgets it. Dates are used only if there is none.
  void set_near_ms(std::optional<int64_t> near_ms) { near_ms_ = near_ms; }
  // Must be called after each picture, so that `near_ms` is kept up to date.
  void OnRead(const ParsedFrameInfo& frame) {
    if (near_ms_) near_ms_ = TimeOf(frame);
  }

 private:
  int64_t ClosestTo(int64_t near_ms, uint32_t stamp_ms) const;

  _TQ_SYSTEM_TIME_ first_date_;
  int64_t duration_ms_ = 0;
  int64_t wrap_ms_ = 0;
  uint32_t first_ms_ = 0, first_number_ = 0;
  bool stamps_repeat_ = false;
  std::optional<int64_t> near_ms_;
};

}  // namespace tessel
