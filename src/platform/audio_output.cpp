#include "platform/audio_output.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <new>
#include <system_error>
#include <thread>
#include <vector>

#include "platform/sound_device.h"

namespace tessel {
namespace {

// Hands sound to a device in the background. The device belongs to the thread alone: one that hangs holds up nobody who
// brings sound.
class Feeder {
 public:
  Feeder(size_t channels, uint32_t rate)
      : channels_(channels), rate_(rate), chunk_(channels * rate / 20), thread_([this] { Run(); }) {}

  ~Feeder() {
    Tell([this] { closing_ = true; });
    thread_.join();
  }

  void SetPlaying(bool playing) {
    Tell([&] { playing_ = playing; });
  }
  void SetGain(float gain) {
    Tell([&] { gain_ = gain; });
  }

  // False while 100 ms or more are waiting.
  bool Take(const uint8_t* pcm, size_t length, size_t sample_bytes) {
    const std::lock_guard lock(mutex_);
    if (samples_.size() >= channels_ * rate_ / 10) return false;
    const size_t count = length / (sample_bytes * channels_) * channels_;
    samples_.reserve(samples_.size() + count);
    for (size_t i = 0; i < count; ++i, pcm += sample_bytes) {
      samples_.push_back(static_cast<int16_t>(sample_bytes == 1 ? (pcm[0] - 128) * 256 : pcm[0] | pcm[1] << 8));
    }
    wake_.notify_one();
    return true;
  }

 private:
  template <class Change>
  void Tell(Change change) {
    const std::lock_guard lock(mutex_);
    change();
    wake_.notify_one();
  }

  void Run();
  size_t FillChunk();

  const size_t channels_;
  const uint32_t rate_;
  std::vector<int16_t> chunk_;  // up to 50 ms on their way to the device; the thread's own

  std::mutex mutex_;  // guards what follows; never held while the device is called
  std::condition_variable wake_;
  bool closing_ = false;
  bool playing_ = false;
  float gain_ = 1;
  std::vector<int16_t> samples_;  // not heard yet; the device has the first `handed_` of them
  size_t handed_ = 0;

  std::thread thread_;  // the last member: it uses all others
};

// Copies the next samples at their volume and answers how many.
size_t Feeder::FillChunk() {
  const size_t count = std::min(samples_.size() - handed_, chunk_.size());
  std::transform(samples_.begin() + static_cast<ptrdiff_t>(handed_),
                 samples_.begin() + static_cast<ptrdiff_t>(handed_ + count), chunk_.begin(), [this](int16_t sample) {
                   return static_cast<int16_t>(std::clamp(static_cast<float>(sample) * gain_, -32768.0f, 32767.0f));
                 });
  return count;
}

void Feeder::Run() {
  using Clock = std::chrono::steady_clock;
  pthread_setname_np(pthread_self(), "tessel-sound");
  SilentDevice silence(rate_);
  std::unique_ptr<SoundDevice> card;
  try {
    card = OpenSoundCard(channels_, rate_);
  } catch (const std::bad_alloc&) {
  }

  bool card_failed = false;
  Clock::time_point last_progress = Clock::now();
  std::unique_lock lock(mutex_);
  while (!closing_) {
    const bool playing = playing_;
    const size_t count = playing ? FillChunk() : 0;
    lock.unlock();
    if (card_failed) card.reset();
    SoundDevice& device = card ? *card : silence;
    const int64_t taken = count > 0 ? device.Write(chunk_.data(), count / channels_) : 0;
    const size_t waiting = device.Waiting() * channels_;
    if (!playing) device.Silence();
    lock.lock();

    handed_ += static_cast<size_t>(std::max<int64_t>(taken, 0)) * channels_;
    const size_t heard = handed_ - std::min(handed_, waiting);
    samples_.erase(samples_.begin(), samples_.begin() + static_cast<ptrdiff_t>(heard));
    handed_ = playing ? handed_ - heard : 0;  // what was silenced is handed over again

    // A card that was unplugged, or that plays nothing for long, is left for good.
    if (taken > 0 || heard > 0 || samples_.empty() || !playing) last_progress = Clock::now();
    card_failed = taken < 0 || Clock::now() - last_progress > std::chrono::seconds(5);
    if (card_failed) handed_ = 0;

    if (playing_ && !samples_.empty()) {
      wake_.wait_for(lock, std::chrono::milliseconds(10), [this] { return closing_ || !playing_; });
    } else {
      wake_.wait(lock, [this] { return closing_ || (playing_ && !samples_.empty()); });
    }
  }
}

struct Capture {
  std::mutex mutex;  // guards the function and is held while it runs
  SoundCapture function;
};
Capture& SharedCapture() {
  static Capture& capture = *new Capture;  // never destroyed: outputs may still play while the process ends
  return capture;
}

constexpr uint32_t kFailed = 1;

}  // namespace

struct SoundOutput {
  WaveFormat format;
  uint16_t volume = 0x7FFF;
  int32_t level = 0;
  std::unique_ptr<Feeder> feeder;  // from the moment the format is known

  void ApplyGain() const {
    if (feeder) feeder->SetGain(static_cast<float>(volume) / 0x7FFF * static_cast<float>(100 + level) / 100);
  }
};

uint32_t DN_CreateHandle(SoundOutput** output, uintptr_t, int) {
  if (!output) return kFailed;
  *output = new (std::nothrow) SoundOutput;
  return *output ? 0 : kFailed;
}

void DN_DestroyHandle(SoundOutput** output) {
  if (!output) return;
  delete *output;
  *output = nullptr;
}

uint32_t DN_QueryDevice(SoundOutput** output, uint32_t* first, uint32_t* second) {
  if (!output || !*output || !first || !second) return kFailed;
  *first = *second = 1;
  return 0;
}

uint32_t DN_SetParam(SoundOutput* output, const WaveFormat* format, int) {
  if (!output || !format) return kFailed;
  const bool possible = format->format_tag == 1 && format->channels >= 1 && format->channels <= 8 &&
                        format->samples_per_second >= 1000 && format->samples_per_second <= 192'000 &&
                        (format->bits_per_sample == 8 || format->bits_per_sample == 16);
  if (!possible) return DN_ERR_FORMAT;
  output->feeder.reset();
  try {
    output->feeder = std::make_unique<Feeder>(format->channels, format->samples_per_second);
  } catch (const std::exception&) {  // no memory, no thread
    return kFailed;
  }
  output->format = *format;
  output->ApplyGain();
  return 0;
}

uint32_t DN_Play(SoundOutput* output) {
  if (!output || !output->feeder) return kFailed;
  output->feeder->SetPlaying(true);
  return 0;
}

uint32_t DN_Stop(SoundOutput* output) {
  if (!output || !output->feeder) return kFailed;
  output->feeder->SetPlaying(false);
  return 0;
}

uint32_t DN_SetVolume(SoundOutput* output, uint32_t volume) {
  if (!output) return kFailed;
  output->volume = static_cast<uint16_t>(std::min(volume, 0xFFFFu));
  output->ApplyGain();
  return 0;
}

uint32_t DN_GetVolume(SoundOutput* output, uint16_t* volume) {
  if (!output || !volume) return kFailed;
  *volume = output->volume;
  return 0;
}

uint32_t DN_AdjustWaveAudio(SoundOutput* output, int32_t level) {
  if (!output) return kFailed;
  output->level = std::clamp(level, -100, 100);
  output->ApplyGain();
  return 0;
}

uint32_t DN_InputData(SoundOutput* output, const uint8_t* pcm, uint32_t length) {
  if (!output || !output->feeder || !pcm) return kFailed;
  try {
    if (!output->feeder->Take(pcm, length, output->format.bits_per_sample / 8)) return kFailed;
  } catch (const std::bad_alloc&) {
    return kFailed;
  }
  Capture& capture = SharedCapture();
  const std::lock_guard lock(capture.mutex);
  if (capture.function) capture.function(output->format, pcm, length);
  return 0;
}

void DN_SetCapture(SoundCapture capture) {
  Capture& shared = SharedCapture();
  const std::lock_guard lock(shared.mutex);
  shared.function = std::move(capture);
}

}  // namespace tessel
