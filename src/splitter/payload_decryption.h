// Which bytes of an encrypted frame are encrypted, by codec. Regions are cut to the frame; a wrong key gives wrong
// bytes and nothing else.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "core/media/ids.h"

namespace tessel {

using DecryptKey = std::array<uint8_t, 16>;

// As containers say it: 0 is clear, 2 all ten rounds of AES, anything else three.
constexpr int RoundsOf(uint32_t encryption) { return encryption == 2 ? 10 : 3; }

// The elementary data of one frame, without the header in front of it. Codec 1: one picture with its own header.
void DecryptVideo(CodecId codec, std::span<uint8_t> frame, uint32_t encryption, const DecryptKey& key);

// With three rounds, RTP streams encrypt only the first block of an audio frame; the others encrypt all of it.
void DecryptAudio(CodecId codec, std::span<uint8_t> frame, uint32_t encryption, const DecryptKey& key,
                  bool first_block_only);

}  // namespace tessel
