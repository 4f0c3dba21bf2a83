// The bit reader for coded pictures and sound. It reads the most significant bit of each byte first. Past the end of
// its bytes it returns zero bits, and its position continues to advance. For headers, the slower BitReader is
// sufficient.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "base/bytes/byte_reader.h"

namespace tessel {

// Removes the 3 from every 00 00 03, in place. Returns the new size.
size_t RemoveEmulationBytes(uint8_t* data, size_t size);

class SliceReader {
 public:
  static constexpr int kRefilledBits = 56;

  SliceReader() = default;
  // Creates a reader that ends after the last byte.
  explicit SliceReader(ByteSpan bytes) : data_(bytes.data()), size_(bytes.size()), end_(8 * size_) {}
  // Creates a reader that ends before the last bit that is set, which is H.264's rbsp_stop_one_bit. Emulation bytes
  // must have been removed.
  static SliceReader UpToStopBit(ByteSpan rbsp);

  // Returns the next bits in the highest bits of a word. After Refill(), at least kRefilledBits of them are valid. Code
  // that knows how many bits it needs can call Refill() once, and then only Window() and Drop().
  uint64_t Window() const { return window_; }
  int BitsInWindow() const { return left_; }
  void Refill() {
    uint64_t next;
    if (at_ + sizeof next <= size_) [[likely]] {
      std::memcpy(&next, data_ + at_, sizeof next);
      next = __builtin_bswap64(next);
    } else {
      next = LoadTail(data_, size_, at_);
    }
    window_ |= next >> left_;
    at_ += (63 - left_) >> 3;
    left_ |= kRefilledBits;
  }
  void Drop(int count) {
    window_ <<= count;
    left_ -= count;
  }

  // Returns the next 1 to 32 bits, but does not move past them.
  uint32_t Peek(int count) {
    if (left_ < count) Refill();
    return static_cast<uint32_t>(window_ >> (64 - count));
  }
  // Reads 1 to 32 bits.
  uint32_t Bits(int count) {
    const uint32_t value = Peek(count);
    Drop(count);
    return value;
  }
  // Skips any number of bits.
  void Skip(int count) {
    for (int part; count > 0; count -= part) {
      Refill();
      part = std::min(count, kRefilledBits);
      Drop(part);
    }
  }
  bool Flag() { return Bits(1) != 0; }
  void Align() { Drop(left_ & 7); }

  // Reads an unsigned Exp-Golomb code (H.264 9.1). Returns UINT32_MAX if it has more than 31 leading zeros, which only
  // damaged data has.
  uint32_t Ue() {
    Refill();
    const int length = 2 * std::countl_zero(window_ | 1) + 1;
    if (length > kRefilledBits) return LongUe();
    const uint32_t code = static_cast<uint32_t>(window_ >> (64 - length));
    Drop(length);
    return code - 1;
  }
  // Reads a signed Exp-Golomb code.
  int32_t Se() {
    const uint32_t code = Ue();
    const uint32_t negative = (code & 1) - 1;  // all ones for the even codes
    return static_cast<int32_t>(((code - code / 2) ^ negative) - negative);
  }

  size_t BitsRead() const { return 8 * at_ - left_; }
  // Returns the number of bits from the position to the end, which is negative past the end.
  ptrdiff_t BitsLeft() const { return static_cast<ptrdiff_t>(end_ - 8 * at_) + left_; }

  // Returns the bytes from the position on. The position must be at the beginning of a byte.
  ByteSpan Rest() const;
  void SkipBytes(size_t count) {
    at_ += count - left_ / 8;
    window_ = 0;
    left_ = 0;
  }

 private:
  // Static, so that a reader can stay in registers.
  static uint64_t LoadTail(const uint8_t* data, size_t size, size_t at);
  uint32_t LongUe();

  uint64_t window_ = 0;  // the highest left_ bits are valid; those below are correct or zero
  const uint8_t* data_ = nullptr;
  size_t at_ = 0;  // index of the next byte to load
  size_t size_ = 0;
  int left_ = 0;
  size_t end_ = 0;  // in bits
};

}  // namespace tessel
