#include "decoder/audio/g7221/g7221_dec.h"

#include <new>
#include <utility>

#include "decoder/audio/g7221/spectrum.h"
#include "decoder/audio/g7221/transform.h"

namespace tessel {

namespace {

using namespace g7221;

class Decoder {
 public:
  explicit Decoder(const AudioDecParam& param)
      : frame_bytes_(param.bit_rate / 50 / 8), frames_per_call_(param.one_frame_per_call ? 1 : 2) {}

  AudioDecResult Decode(AudioDecIo* io);

 private:
  void DecodeFrame(ByteSpan frame, int16_t* samples);

  const uint32_t frame_bytes_;
  const uint32_t frames_per_call_;
  NoiseSigns noise_;
  Spectrum last_good_;  // replaces the spectrum of a damaged frame, but only once
  Overlap overlap_{};
};

AudioDecResult Decoder::Decode(AudioDecIo* io) {
  io->consumed = 0;
  io->produced = 0;
  if (io->input_length < frames_per_call_ * frame_bytes_) return AUDIO_DEC_MORE_DATA;
  for (uint32_t i = 0; i < frames_per_call_; ++i) {
    DecodeFrame({io->input + i * frame_bytes_, frame_bytes_}, io->output + i * kFrameSamples);
  }
  io->consumed = frames_per_call_ * frame_bytes_;
  io->produced = frames_per_call_ * kFrameSamples * sizeof(int16_t);
  io->channels = 1;
  io->sample_rate = kG7221SampleRate;
  return AUDIO_DEC_OK;
}

void Decoder::DecodeFrame(ByteSpan frame, int16_t* samples) {
  Spectrum spectrum;
  if (ReadSpectrum(frame, &noise_, &spectrum)) {
    last_good_ = spectrum;
  } else {
    spectrum = std::exchange(last_good_, {});
  }
  Synthesise(spectrum, &overlap_, samples);
}

}  // namespace

AudioDecResult G7221DEC_GetMemSize(const AudioDecParam*, AudioMemTab* memory) { return ReportMemory<Decoder>(memory); }

AudioDecResult G7221DEC_Create(const AudioDecParam* param, const AudioMemTab* memory, void** handle) {
  if (!param || !memory || !handle) return AUDIO_DEC_ERR_NULL;
  if (memory->size < sizeof(Decoder)) return G7221DEC_ERR_MEMORY_SIZE;
  if (param->bit_rate != 16000 && param->bit_rate != 24000 && param->bit_rate != 32000) return G7221DEC_ERR_BIT_RATE;
  if (!memory->base) return G7221DEC_ERR_NO_MEMORY;
  *handle = new (memory->base) Decoder(*param);
  return AUDIO_DEC_OK;
}

AudioDecResult G7221DEC_Decode(void* handle, AudioDecIo* io) {
  if (!handle || !io || !io->input || !io->output) return AUDIO_DEC_ERR_NULL;
  return static_cast<Decoder*>(handle)->Decode(io);
}

uint32_t G7221DEC_GetVersion() { return 0x08211C63; }

}  // namespace tessel
