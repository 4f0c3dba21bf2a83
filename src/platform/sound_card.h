// The machine's sound card. Only .cpp files in this folder include this header.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

struct _snd_pcm;

namespace tessel {

// Plays 16-bit samples. A frame is one sample for each channel. Only one thread at a time may use a card. No function
// waits for room, but any of them may hang if the sound server does.
class SoundCard {
 public:
  // Returns null if no card can play this format.
  static std::unique_ptr<SoundCard> Open(size_t channels, uint32_t rate);

  // Returns how many frames the card has taken, or -1 if it has failed permanently.
  int64_t Write(const int16_t* samples, size_t frames);
  size_t Waiting();  // returns how many frames the card has taken, but not yet played
  void Silence();    // drops all frames that are waiting

 private:
  struct Close {
    void operator()(_snd_pcm* pcm) const;
  };

  bool Prepare(size_t channels, uint32_t rate);

  std::unique_ptr<_snd_pcm, Close> pcm_;
  size_t buffer_frames_ = 0;
};

}  // namespace tessel
