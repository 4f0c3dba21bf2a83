#include "decoder/audio/aac/headers.h"

#include <cstring>

#include "decoder/audio/aac/aac_dec.h"
#include "decoder/audio/aac/rates.h"

namespace tessel::aac {

size_t FindAdts(ByteSpan input) {
  for (size_t i = 0; i + 1 < input.size(); ++i) {
    if (input[i] == 0xFF && input[i + 1] >= 0xF0) return i;
  }
  return input.size();
}

AudioDecResult ReadAdts(SliceReader& bits, StreamHeader* header) {
  static constexpr int kChannels[] = {0, 1, 2, 3, 4, 5, 6, 8};
  bits.Skip(12 + 1);  // syncword, MPEG version
  const uint32_t layer = bits.Bits(2);
  const bool has_crc = !bits.Flag();
  const uint32_t object_type = bits.Bits(2);
  const uint32_t rate_index = bits.Bits(4);
  bits.Skip(1);
  const uint32_t channel_configuration = bits.Bits(3);
  bits.Skip(4 + 13 + 11);  // flags, frame length, buffer fullness
  const int blocks = static_cast<int>(bits.Bits(2)) + 1;
  if (has_crc) bits.Skip(16);
  if (bits.BitsLeft() < 0) return AACDEC_ERR_SHORT;
  if (layer != 0 || object_type != kObjectLowComplexity || rate_index >= kRates) return AACDEC_ERR_ADTS;
  if (has_crc && blocks > 1) return AACDEC_ERR_ADTS;  // checksums between the blocks, which no known encoder writes
  *header = {static_cast<int>(rate_index), kChannels[channel_configuration], blocks};
  return AUDIO_DEC_OK;
}

bool IsAdif(ByteSpan input) { return input.size() >= 4 && std::memcmp(input.data(), "ADIF", 4) == 0; }

AudioDecResult ReadAdif(SliceReader& bits, StreamHeader* header) {
  *header = {};
  bits.Skip(32);
  if (bits.Flag()) bits.Skip(72);  // copyright identification
  bits.Skip(2);
  const bool variable_rate = bits.Flag();
  bits.Skip(23);  // bit rate
  const uint32_t programs = bits.Bits(4) + 1;
  if (!variable_rate) bits.Skip(20);  // buffer fullness
  for (uint32_t i = 0; i < programs; ++i) {
    const ProgramConfig program = ReadProgramConfig(bits);
    if (program.object_type != kObjectLowComplexity || program.coupling || program.rate_index >= kRates ||
        (i > 0 && program.rate_index != header->rate_index)) {
      return AACDEC_ERR_ADIF;
    }
    header->rate_index = program.rate_index;
    header->channels += program.channels;
  }
  bits.Align();
  return bits.BitsLeft() >= 0 ? AUDIO_DEC_OK : AACDEC_ERR_SHORT;
}

ProgramConfig ReadProgramConfig(SliceReader& bits) {
  ProgramConfig config;
  bits.Skip(4);  // tag
  config.object_type = bits.Bits(2);
  config.rate_index = static_cast<int>(bits.Bits(4));
  const uint32_t placed = bits.Bits(4) + bits.Bits(4) + bits.Bits(4);  // front, side, back
  const uint32_t low_frequency = bits.Bits(2);
  const uint32_t data = bits.Bits(3);
  const uint32_t coupling = bits.Bits(4);
  if (bits.Flag()) bits.Skip(4);  // mono mixdown
  if (bits.Flag()) bits.Skip(4);  // stereo mixdown
  if (bits.Flag()) bits.Skip(3);  // matrix mixdown
  config.channels = static_cast<int>(low_frequency);
  for (uint32_t i = 0; i < placed; ++i) {
    config.channels += bits.Flag() ? 2 : 1;
    bits.Skip(4);
  }
  bits.Skip(4 * low_frequency + 4 * data + 5 * coupling);
  config.coupling = coupling > 0;
  bits.Align();
  bits.Skip(8 * bits.Bits(8));  // comment
  return config;
}

}  // namespace tessel::aac
