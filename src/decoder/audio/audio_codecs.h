// What the front end must know of each audio codec: one row a codec.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/media/ids.h"
#include "decoder/audio/audio_dec.h"

namespace tessel {

inline constexpr uint32_t kLargestAudioBlock = 7168;  // bytes of PCM

// How a unit is cut into what the library gets at once.
enum class AudioFrames : uint8_t {
  kAnyLength,  // The unit ends with a whole frame, or what is left over is of no use.
  kAdts,       // An AdtsStream finds them. The last one may go on in the next unit.
  kSearched,   // The library finds them. The last one may go on in the next unit.
};

struct AudioCodec {
  CodecId id = kCodecNone;
  const AudioLibrary* library = nullptr;  // Null: the codec is accepted and not decoded.
  AudioFrames frames = AudioFrames::kAnyLength;
  size_t longest_input = SIZE_MAX;   // With kAnyLength: for a library that decodes all it gets in one call.
  uint32_t law = 0;                  // AudioDecIo::law
  bool follows_bit_rate = false;     // The library is made for the bit rate that the units tell.
  bool keeps_sample_size = false;    // Samples come as large as the units tell, else they have 16 bits.
  bool restarts_after_loss = false;  // Others find their way back better from the state they have.
};

// Null when the codec is none of sound.
const AudioCodec* FindAudioCodec(CodecId id);

}  // namespace tessel
