#include "decoder/audio/g711.h"

namespace tessel {

namespace {

int16_t ExpandMuLaw(uint8_t code) {
  const int bits = code ^ 0xFF;
  const int magnitude = (((bits & 0x0F) << 3) + 0x84) << (bits >> 4 & 7);
  return static_cast<int16_t>(bits & 0x80 ? 0x84 - magnitude : magnitude - 0x84);
}

int16_t ExpandALaw(uint8_t code) {
  const int bits = code ^ 0x55;
  const int segment = bits >> 4 & 7;
  int magnitude = ((bits & 0x0F) << 4) + 8;
  if (segment > 0) magnitude = (magnitude + 0x100) << (segment - 1);
  return static_cast<int16_t>(bits & 0x80 ? magnitude : -magnitude);
}

}  // namespace

AudioDecResult G711_GetMemSize(const AudioDecParam*, AudioMemTab* memory) {
  if (!memory) return AUDIO_DEC_ERR_NULL;
  *memory = {};
  return AUDIO_DEC_OK;
}

AudioDecResult G711_Create(const AudioDecParam*, const AudioMemTab*, void**) { return AUDIO_DEC_OK; }

AudioDecResult G711_Decode(void*, AudioDecIo* io) {
  if (!io || !io->input || !io->output) return AUDIO_DEC_ERR_NULL;
  if (io->input_length == 0) return G711_ERR_NO_INPUT;
  const auto expand = io->law == 0 ? ExpandMuLaw : ExpandALaw;
  for (uint32_t i = 0; i < io->input_length; ++i) io->output[i] = expand(io->input[i]);
  io->consumed = io->input_length;
  io->produced = io->input_length * 2;
  return AUDIO_DEC_OK;
}

}  // namespace tessel
