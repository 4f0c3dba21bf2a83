// Decrypts frames. Which of their bytes are encrypted depends on the codec. A wrong key is not detected, and produces
// garbage.
#pragma once

#include <cstdint>
#include <span>

#include "base/media/ids.h"
#include "base/media/settings.h"

namespace tessel {

// The kind of encryption, as stored in containers. All values that are not listed mean AES with three rounds.
enum EncryptionType : uint32_t { kNotEncrypted = 0, kAesTenRounds = 2 };

// Decrypts a picture, which must not have the player's own frame header. For legacy H.264, `frame` is a single picture
// with its picture header.
void DecryptVideo(CodecId codec, std::span<uint8_t> frame, EncryptionType encryption, const DecryptKey& key);

// Decrypts a frame of sound. `first_block_only` must be true for RTP streams, in which cameras encrypt only the first
// block if they use three rounds. In other containers, they encrypt the whole frame.
void DecryptAudio(CodecId codec, std::span<uint8_t> frame, EncryptionType encryption, const DecryptKey& key,
                  bool first_block_only);

}  // namespace tessel
