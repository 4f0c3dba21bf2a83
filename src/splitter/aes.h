// AES decryption (FIPS 197) with a 128-bit key in ECB mode. Cameras use either the standard ten rounds or only three.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tessel {

inline constexpr size_t kAesBlock = 16;
// Cameras encrypt at most this many bytes of a NAL unit or frame, which limits the work for large ones.
inline constexpr size_t kAesRegion = 4096;

// The standard prescribes ten rounds. With three, only the first four round keys of the same schedule are used.
inline constexpr int kAesFullRounds = 10;
inline constexpr int kAesFewRounds = 3;

struct AesSchedule {
  int rounds = 0;
  uint32_t words[4 * (kAesFullRounds + 1)];
};

AesSchedule AES_ExpandKey(const uint8_t* key, int rounds);

// Decrypts all complete blocks in the first 4096 bytes in place. The remaining bytes stay unchanged.
void AES_DecryptBlocks(uint8_t* data, size_t length, const AesSchedule& schedule);

}  // namespace tessel
