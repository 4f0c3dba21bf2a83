// The keys that protect watermarks and OEM texts. They belong to the devices, not to a stream: one setting serves the
// whole process.
#pragma once

#include <array>
#include <cstdint>

namespace tessel {

struct PrivateKeys {
  std::array<uint8_t, 12> watermark;  // The first part of the key. The other part is computed from the picture.
  std::array<uint8_t, 16> oem_text;
};

// Any thread, any time; the next protected packet uses them. They are copied. Null sets a key back to its default.
void SetPrivateKeys(const uint8_t* watermark_key, const uint8_t* oem_text_key);
PrivateKeys GetPrivateKeys();

}  // namespace tessel
