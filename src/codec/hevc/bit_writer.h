// Collects bits, most significant first, and returns them with or without the emulation prevention of NAL units.
#pragma once

#include <bit>
#include <cstdint>
#include <vector>

#include "base/bytes/byte_reader.h"

namespace tessel {

class BitWriter {
 public:
  void Bits(uint32_t value, int count) {
    while (count-- > 0) {
      if (free_ == 0) {
        bytes_.push_back(0);
        free_ = 8;
      }
      bytes_.back() |= (value >> count & 1) << --free_;
    }
  }
  void Ue(uint32_t value) {
    const int length = std::bit_width(uint64_t{value} + 1);
    Bits(0, length - 1);
    if (length > 32) Bits(1, 1);
    Bits(value + 1, length > 32 ? 32 : length);
  }
  void StopBit() {
    Bits(1, 1);
    free_ = 0;
  }

  ByteSpan Bytes() const { return bytes_; }
  // Appends the written bytes to `out`, with emulation prevention (H.265 7.4.2).
  void AppendEscaped(std::vector<uint8_t>& out) const {
    int zeros = 0;
    for (const uint8_t byte : bytes_) {
      if (zeros == 2 && byte <= 3) {
        out.push_back(3);
        zeros = 0;
      }
      out.push_back(byte);
      zeros = byte == 0 ? zeros + 1 : 0;
    }
  }

 private:
  std::vector<uint8_t> bytes_;
  int free_ = 0;  // bits still free in the last byte
};

}  // namespace tessel
