// The keys that protect watermarks and OEM texts. They belong to the devices and not to a stream, so they are set once
// for the whole process.
#pragma once

#include <array>
#include <cstdint>

namespace tessel {

struct PrivateKeys {
  std::array<uint8_t, 12> watermark;  // first part of the key; the rest is computed from the picture
  std::array<uint8_t, 16> oem_text;
};

// Copies both keys, which apply from the next protected packet on. Null restores a key's default. Thread-safe.
void SetPrivateKeys(const uint8_t* watermark_key, const uint8_t* oem_text_key);
PrivateKeys GetPrivateKeys();

}  // namespace tessel
