// The keys that protect watermarks and OEM texts. They belong to the devices, not to a stream: one setting serves the
// whole process.
#pragma once

#include <array>
#include <cstdint>

namespace tessel {

struct PrivateKeys {
  std::array<uint8_t, 12> watermark;
  std::array<uint8_t, 16> oem_text;
};

inline constexpr PrivateKeys kDefaultPrivateKeys = {
    {'T', 'e', 's', 's', 'e', 'l', 'W', 'm', 'K', 'e', 'y', '1'},
    {'T', 'e', 's', 's', 'e', 'l', 'O', 'e', 'm', 'T', 'e', 'x', 't', 'K', 'e', 'y'}};

// Any thread, any time; the next protected packet uses them.
void SetPrivateKeys(const PrivateKeys& keys);
PrivateKeys GetPrivateKeys();

}  // namespace tessel
