// Where sound goes: a sound card or, without one, a clock that pretends to play. Only .cpp files of this folder include
// this header.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>

namespace tessel {

// Takes 16-bit samples, those of all channels side by side: a frame. One thread at a time; no call waits for room.
class SoundDevice {
 public:
  virtual ~SoundDevice() = default;
  virtual int64_t Write(const int16_t* samples, size_t frames) = 0;  // how many it took; -1 when it has failed for good
  virtual size_t Waiting() = 0;                                      // frames taken and not heard yet
  virtual void Silence() = 0;                                        // forgets them
};

std::unique_ptr<SoundDevice> OpenSoundCard(size_t channels, uint32_t rate);  // null when there is none

class SilentDevice : public SoundDevice {
 public:
  explicit SilentDevice(uint32_t rate) : rate_(rate) {}
  int64_t Write(const int16_t* samples, size_t frames) override;
  size_t Waiting() override;
  void Silence() override { end_ = {}; }

 private:
  using Clock = std::chrono::steady_clock;
  uint64_t rate_;
  Clock::time_point end_;  // when the last frame will have been played
};

}  // namespace tessel
