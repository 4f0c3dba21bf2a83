// Reads headers and parameter sets bit by bit, most significant bit first. Past the end, every bit reads as 0 and Ok()
// returns false.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/bytes/byte_reader.h"

namespace tessel {

class BitReader {
 public:
  enum Escape {
    kPlain,
    kSkipEmulation,  // skips the 3 of each 00 00 03, as H.264 and H.265 units require
  };

  explicit BitReader(ByteSpan bytes, Escape escape = kPlain) : bytes_(bytes), escape_(escape) {}

  uint32_t Bit() {
    if (bits_left_ == 0 && !NextByte()) return 0;
    return byte_ >> --bits_left_ & 1;
  }
  bool Flag() { return Bit() != 0; }
  uint32_t Bits(int count) {  // `count` is 0 to 32
    uint32_t value = 0;
    while (count > 0) {
      if (bits_left_ == 0 && !NextByte()) return count >= 32 ? 0 : value << count;
      const int take = count < bits_left_ ? count : bits_left_;
      bits_left_ -= take;
      value = value << take | (byte_ >> bits_left_ & ((1u << take) - 1));
      count -= take;
    }
    return value;
  }
  void Skip(uint64_t count) {
    for (; count > 0 && ok_; count -= count < 32 ? count : 32) Bits(count < 32 ? static_cast<int>(count) : 32);
  }

  // Reads an unsigned Exp-Golomb code (H.264 9.1). More than 32 leading zeros mean that the data is damaged.
  uint32_t Ue() {
    int zeros = 0;
    while (ok_ && Bit() == 0) {
      if (++zeros > 32) ok_ = false;
    }
    if (!ok_) return 0;
    return static_cast<uint32_t>((uint64_t{1} << zeros) - 1 + Bits(zeros));
  }
  int32_t Se() {
    const uint32_t code = Ue();
    return code & 1 ? static_cast<int32_t>(code / 2 + 1) : -static_cast<int32_t>(code / 2);
  }

  bool Ok() const { return ok_; }
  uint64_t BitsRead() const { return bits_read_ - bits_left_; }  // without skipped emulation prevention bytes

 private:
  bool NextByte() {
    if (escape_ == kSkipEmulation && zeros_ >= 2 && at_ < bytes_.size() && bytes_[at_] == 3) {
      ++at_;
      zeros_ = 0;
    }
    if (at_ >= bytes_.size()) {
      ok_ = false;
      return false;
    }
    byte_ = bytes_[at_++];
    zeros_ = byte_ == 0 ? zeros_ + 1 : 0;
    bits_left_ = 8;
    bits_read_ += 8;
    return true;
  }

  ByteSpan bytes_;
  Escape escape_;
  size_t at_ = 0;
  uint32_t byte_ = 0;
  int bits_left_ = 0;
  int zeros_ = 0;
  uint64_t bits_read_ = 0;
  bool ok_ = true;
};

}  // namespace tessel
