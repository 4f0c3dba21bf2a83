// Hands sound to the card in the background. Only .cpp files of this folder include this header.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <thread>

namespace tessel {

// The card belongs to a thread of its own, so that one that hangs holds up nobody who brings sound. Whenever no card
// plays the sound, the clock takes it away at the same pace.
class SoundFeeder {
 public:
  SoundFeeder(size_t channels, uint32_t rate);  // throws without memory or thread
  ~SoundFeeder();
  SoundFeeder(const SoundFeeder&) = delete;
  SoundFeeder& operator=(const SoundFeeder&) = delete;

  void SetPlaying(bool playing);
  void SetGain(float gain);

  // Samples of one byte are unsigned, those of two signed. False while 100 ms or more are waiting.
  bool Take(const uint8_t* pcm, size_t length, size_t sample_bytes);

 private:
  struct Backlog;

  const std::shared_ptr<Backlog> backlog_;  // a thread that hangs in the card outlives its feeder
  std::thread thread_;
};

}  // namespace tessel
