// Decides when sound is heard: holds what has come, knows how much of it a device needs, and keeps it in step with its
// pictures. It has no thread and reads no clock. Only .cpp files of this folder include this header.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

namespace tessel {

// Sound without a time follows what waits, sample by sample. Sound that has one is brought there: when nothing plays
// yet by silence, later by playing it up to 1.6 % longer or shorter, which nobody hears. The reserve goes first: where
// a device takes much at a time, or blocks come late, the sound stays whole and behind its time.
//
// Whenever no device plays the sound, the clock takes it away at the same pace.
class SoundReserve {
 public:
  using Ms = std::chrono::duration<double, std::milli>;  // also a time of the steady clock

  // A frame is the samples of all channels, side by side.
  SoundReserve(size_t channels, uint32_t rate) : channels_(channels), rate_(rate) {}

  // False while so much waits that the block has to come again.
  bool Take(std::vector<int16_t> block, std::optional<Ms> due, Ms now);

  void SetPlaying(bool playing, Ms now);
  bool IsPlaying() const { return playing_; }
  bool IsDraining() const { return playing_ && Waiting() > Ms(0); }

  // What a device should get that has so many frames left. It never has much, so that a new volume is heard soon.
  std::vector<int16_t> ForDevice(size_t frames_left, Ms now);
  void OnTaken(size_t frames);
  void OnSilenced();  // the device has forgotten what it had, or is a new one
  void OnNoDevice() { by_clock_ = true; }

 private:
  struct Block {
    std::vector<int16_t> samples;
    std::optional<Ms> due;
  };

  Ms Length(uint64_t frames) const { return Ms(1000.0 * static_cast<double>(frames) / rate_); }
  size_t Frames(Ms length) const { return static_cast<size_t>(length.count() * rate_ / 1000); }
  auto At(uint64_t place) { return samples_.begin() + static_cast<ptrdiff_t>((place - heard_) * channels_); }
  uint64_t End() const { return heard_ + samples_.size() / channels_; }
  Ms Waiting() const;

  void DropUpTo(uint64_t place);
  void FollowClock(Ms now);
  void FollowDevice(size_t frames_left, Ms now);
  void AddNewBlocks(Ms now);
  void Begin(const Block& first, Ms now);
  void Watch(Ms now);
  void KeepInStep(Ms due, Ms now);
  void Jump(Ms longer);
  void Fit(std::vector<int16_t>* block);

  const size_t channels_;
  const uint32_t rate_;

  // Places are counted in frames since the first one ever.
  std::vector<int16_t> samples_;  // not heard yet
  std::vector<Block> new_;        // behind them: since the last look at the device
  uint64_t heard_ = 0;            // the place of the first sample
  Ms heard_at_{0};                // when the sound was there
  uint64_t handed_ = 0;           // the place behind what the device has got
  size_t in_device_ = 0;          // frames
  bool playing_ = false;
  bool by_clock_ = false;  // there is no device, or it does not play

  // Behind a gap the device gets nothing before there is a reserve.
  bool gathers_ = false;
  Ms starts_at_{0}, starts_with_{0};  // the time, or what waits by then

  // What was seen since the device began to play, or since the sound was last compared with its time. When place 0 was
  // heard has several answers: a device that takes much at a time tells of most of it too early.
  bool plays_ = false;
  Ms watched_since_{0};
  Ms earliest_origin_{0}, latest_origin_{0};
  Ms least_ahead_{0};  // by which the place where a block began was ahead of the clock

  Ms looked_at_{0};         // the device
  Ms step_{0};              // the most that it took in advance, forgotten slowly
  Ms usual_reserve_{0};     // the lowest, forgotten slowly
  bool settled_ = false;    // compared once since it began
  size_t left_out_ = 0;     // frames of the next blocks
  double stretch_ = 0;      // by this share the next blocks are played longer
  double owed_frames_ = 0;  // of that, less than one
};

}  // namespace tessel
