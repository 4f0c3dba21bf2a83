#include "platform/sound_device.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <vector>

extern "C" {
#include <alsa/error.h>  // forgets to say this itself for one of its functions
}
#include <alsa/asoundlib.h>

namespace tessel {
namespace {

class SoundCard : public SoundDevice {
 public:
  explicit SoundCard(snd_pcm_t* pcm) : pcm_(pcm) {}
  ~SoundCard() override {
    snd_pcm_drop(pcm_);
    snd_pcm_close(pcm_);
  }

  // False when the card refuses the format.
  bool Prepare(size_t channels, uint32_t rate) {
    snd_pcm_uframes_t period;
    snd_pcm_sw_params_t* params;
    snd_pcm_sw_params_alloca(&params);
    lead_frames_ = rate * 30 / 1000;
    lead_.resize(channels * lead_frames_);
    return snd_pcm_set_params(pcm_, SND_PCM_FORMAT_S16, SND_PCM_ACCESS_RW_INTERLEAVED, static_cast<unsigned>(channels),
                              rate, /*soft_resample=*/1, /*latency_us=*/200'000) == 0 &&
           snd_pcm_get_params(pcm_, &buffer_frames_, &period) == 0 &&
           // By default a card starts when its buffer is full, which may never happen.
           snd_pcm_sw_params_current(pcm_, params) == 0 &&
           snd_pcm_sw_params_set_start_threshold(pcm_, params, 1) == 0 && snd_pcm_sw_params(pcm_, params) == 0;
  }

  int64_t Write(const int16_t* samples, size_t frames) override {
    if (snd_pcm_state(pcm_) != SND_PCM_STATE_RUNNING) {  // new, silenced or run dry
      if (snd_pcm_prepare(pcm_) < 0) return -1;
      // A little silence goes first, so that the next block may come late without a click.
      snd_pcm_writei(pcm_, lead_.data(), lead_frames_);
    }
    const snd_pcm_sframes_t taken = snd_pcm_writei(pcm_, samples, frames);
    if (taken == -EAGAIN || taken == -EPIPE || taken == -ESTRPIPE) return 0;  // full, run dry, asleep
    return taken < 0 ? -1 : taken;
  }

  // What left the buffer counts as heard. The card's own delay would not do: a wireless one is always far behind.
  size_t Waiting() override {
    const snd_pcm_sframes_t room = snd_pcm_avail(pcm_);
    return room < 0 ? 0 : buffer_frames_ - std::min<snd_pcm_uframes_t>(buffer_frames_, room);
  }

  void Silence() override { snd_pcm_drop(pcm_); }

 private:
  snd_pcm_t* pcm_;
  snd_pcm_uframes_t buffer_frames_ = 0;
  snd_pcm_uframes_t lead_frames_ = 0;
  std::vector<int16_t> lead_;
};

void PrintNothing(const char*, int, const char*, int, const char*, va_list) {}

}  // namespace

std::unique_ptr<SoundDevice> OpenSoundCard(size_t channels, uint32_t rate) {
  // Searching takes a while and finds nothing new, so a machine without a card is searched once.
  static std::atomic<bool> no_card = false;
  if (no_card) return nullptr;
  snd_lib_error_set_local(PrintNothing);  // for this thread only; the process's own handler stays

  snd_pcm_t* pcm = nullptr;
  const int error = snd_pcm_open(&pcm, "default", SND_PCM_STREAM_PLAYBACK, SND_PCM_NONBLOCK);
  if (error < 0) {
    if (error == -ENOENT) no_card = true;  // others pass: a card in use, a sound server that is not up yet
    return nullptr;
  }
  auto card = std::make_unique<SoundCard>(pcm);
  // The null device, which some set up on machines without sound, would swallow everything at once.
  if (snd_pcm_type(pcm) == SND_PCM_TYPE_NULL || !card->Prepare(channels, rate)) return nullptr;
  return card;
}

int64_t SilentDevice::Write(const int16_t*, size_t frames) {
  end_ = std::max(end_, Clock::now()) + std::chrono::nanoseconds(frames * 1'000'000'000 / rate_);
  return static_cast<int64_t>(frames);
}

size_t SilentDevice::Waiting() {
  const std::chrono::nanoseconds left = end_ - Clock::now();
  return left.count() <= 0 ? 0 : static_cast<size_t>(left.count()) * rate_ / 1'000'000'000;
}

}  // namespace tessel
