// Passes sound from a SoundReserve to the sound card, in the background.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>

namespace tessel {

// Only one thread at a time may use a feeder. The card has a thread of its own, so a card that hangs delays neither
// callers nor the destructor.
class SoundFeeder {
 public:
  using TimePoint = std::chrono::steady_clock::time_point;

  SoundFeeder(size_t channels, uint32_t rate);
  ~SoundFeeder();
  SoundFeeder(const SoundFeeder&) = delete;
  SoundFeeder& operator=(const SoundFeeder&) = delete;

  void Forget();  // drops all sound not yet heard
  void SetPlaying(bool playing);
  void SetGain(float gain);

  // See SoundOutput::Take. Samples of one byte are unsigned, and samples of two bytes are signed.
  bool Take(const uint8_t* pcm, size_t length, size_t sample_bytes, std::optional<TimePoint> due);

 private:
  struct Work;

  void FindCard();

  std::shared_ptr<Work> work_;  // shared with the card's thread, which may outlive the feeder
};

}  // namespace tessel
