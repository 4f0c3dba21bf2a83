#include "platform/fake_sound_card.h"

#include <alsa/asoundlib.h>

#include <algorithm>
#include <chrono>
#include <mutex>

namespace {

using Clock = std::chrono::steady_clock;

struct Card {
  std::mutex mutex;
  tessel::test::CardState state = tessel::test::CardState::kReady;
  int opens = 0;
  unsigned channels = 1;
  unsigned rate = 8000;
  size_t buffer_frames = 1600;

  std::vector<int16_t> samples;  // since the test began
  size_t run_start = 0;          // frames that were heard before the card was started last
  Clock::time_point started;
  snd_pcm_state_t pcm_state = SND_PCM_STATE_SETUP;

  size_t Written() const { return samples.size() / channels; }
  size_t Heard() {
    if (pcm_state != SND_PCM_STATE_RUNNING) return run_start;
    const auto time = std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - started).count();
    const size_t heard = run_start + static_cast<size_t>(time) * rate / 1'000'000;
    if (heard < Written()) return heard;
    run_start = Written();
    pcm_state = SND_PCM_STATE_XRUN;
    return run_start;
  }
} card;

}  // namespace

namespace tessel::test {

void FakeSoundCard::Set(CardState state) {
  const std::lock_guard lock(card.mutex);
  card.state = state;
  if (state == CardState::kUnplugged) return;
  card.opens = 0;
  card.samples.clear();
  card.run_start = 0;
}

int FakeSoundCard::Opens() {
  const std::lock_guard lock(card.mutex);
  return card.opens;
}

std::vector<int16_t> FakeSoundCard::Played() {
  const std::lock_guard lock(card.mutex);
  return {card.samples.begin(), card.samples.begin() + static_cast<ptrdiff_t>(card.Heard() * card.channels)};
}

}  // namespace tessel::test

extern "C" {

int snd_pcm_open(snd_pcm_t** pcm, const char*, snd_pcm_stream_t, int) {
  const std::lock_guard lock(card.mutex);
  ++card.opens;
  if (card.state == tessel::test::CardState::kBusy) return -EBUSY;
  if (card.state != tessel::test::CardState::kReady) return -ENOENT;
  *pcm = reinterpret_cast<snd_pcm_t*>(&card);
  card.pcm_state = SND_PCM_STATE_SETUP;
  return 0;
}

snd_pcm_type_t snd_pcm_type(snd_pcm_t*) { return SND_PCM_TYPE_HW; }

int snd_pcm_set_params(snd_pcm_t*, snd_pcm_format_t, snd_pcm_access_t, unsigned channels, unsigned rate, int,
                       unsigned latency_us) {
  const std::lock_guard lock(card.mutex);
  card.channels = channels;
  card.rate = rate;
  card.buffer_frames = size_t{latency_us} * rate / 1'000'000;
  card.pcm_state = SND_PCM_STATE_PREPARED;
  return 0;
}

snd_pcm_state_t snd_pcm_state(snd_pcm_t*) {
  const std::lock_guard lock(card.mutex);
  card.Heard();
  return card.pcm_state;
}

int snd_pcm_prepare(snd_pcm_t*) {
  const std::lock_guard lock(card.mutex);
  if (card.state == tessel::test::CardState::kUnplugged) return -ENODEV;
  card.pcm_state = SND_PCM_STATE_PREPARED;
  return 0;
}

int snd_pcm_get_params(snd_pcm_t*, snd_pcm_uframes_t* buffer, snd_pcm_uframes_t* period) {
  const std::lock_guard lock(card.mutex);
  *buffer = card.buffer_frames;
  *period = card.buffer_frames / 4;
  return 0;
}

// The card starts with the first frame, as it is asked to.
int snd_pcm_sw_params_current(snd_pcm_t*, snd_pcm_sw_params_t*) { return 0; }
int snd_pcm_sw_params_set_start_threshold(snd_pcm_t*, snd_pcm_sw_params_t*, snd_pcm_uframes_t frames) {
  return frames == 1 ? 0 : -EINVAL;
}
int snd_pcm_sw_params(snd_pcm_t*, snd_pcm_sw_params_t*) { return 0; }

snd_pcm_sframes_t snd_pcm_writei(snd_pcm_t*, const void* data, snd_pcm_uframes_t frames) {
  const std::lock_guard lock(card.mutex);
  if (card.state == tessel::test::CardState::kUnplugged) return -ENODEV;
  const size_t room = card.buffer_frames - (card.Written() - card.Heard());
  if (card.pcm_state == SND_PCM_STATE_XRUN) return -EPIPE;
  if (room == 0) return -EAGAIN;
  const size_t taken = std::min<size_t>(room, frames);
  const auto* samples = static_cast<const int16_t*>(data);
  card.samples.insert(card.samples.end(), samples, samples + taken * card.channels);
  if (card.pcm_state == SND_PCM_STATE_PREPARED) {
    card.pcm_state = SND_PCM_STATE_RUNNING;
    card.started = Clock::now();
  }
  return static_cast<snd_pcm_sframes_t>(taken);
}

snd_pcm_sframes_t snd_pcm_avail(snd_pcm_t*) {
  const std::lock_guard lock(card.mutex);
  return static_cast<snd_pcm_sframes_t>(card.buffer_frames - (card.Written() - card.Heard()));
}

int snd_pcm_drop(snd_pcm_t*) {
  const std::lock_guard lock(card.mutex);
  card.run_start = card.Heard();
  card.samples.resize(card.run_start * card.channels);
  card.pcm_state = SND_PCM_STATE_SETUP;
  return 0;
}

int snd_pcm_close(snd_pcm_t*) { return 0; }

}  // extern "C"
