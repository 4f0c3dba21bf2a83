// Reads the bit fields of analysis data.
#pragma once

#include <cstdint>

#include "base/bytes/bit_reader.h"

namespace tessel {

// Behind the unit every bit is 0. Our devices leave out a last byte that holds nothing else.
class FieldReader {
 public:
  explicit FieldReader(ByteSpan unit) : unit_(unit), bits_(unit) {}

  uint32_t Bits(int count) {
    position_ += count;
    return bits_.Bits(count);
  }
  uint8_t Small(int count) { return static_cast<uint8_t>(Bits(count)); }  // up to 8 bits
  uint8_t Byte() { return Small(8); }
  void Skip(uint32_t count) {
    position_ += count;
    bits_.Skip(count);
  }
  void SkipBytes(uint32_t count) { Skip(8 * count); }
  void Align() { Skip((8 - position_ % 8) % 8); }

  // Exp-Golomb (H.264 9.1), but the bit after 16 zeros ends them whatever it is.
  uint32_t Ue() {
    constexpr int kMostZeros = 16;
    int zeros = 0;
    while (Bits(1) == 0 && zeros < kMostZeros) ++zeros;
    return (1u << zeros) - 1 + Bits(zeros);
  }

  ByteSpan Rest() const { return position_ / 8 < unit_.size() ? unit_.subspan(position_ / 8) : ByteSpan(); }
  bool EndedInside() const { return position_ / 8 <= unit_.size(); }

 private:
  ByteSpan unit_;
  BitReader bits_;
  uint64_t position_ = 0;  // Counted in bits. It may pass the end of the unit.
};

// A count that a list has no room for counts as none.
inline uint32_t CountUpTo(uint32_t count, size_t room) { return count <= room ? count : 0; }

}  // namespace tessel
