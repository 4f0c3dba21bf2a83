// Reads bits, most significant first, many at a time: a Huffman code is looked up before its length is known.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/bytes/byte_reader.h"

namespace tessel {

class BitWindow {
 public:
  explicit BitWindow(ByteSpan bytes) : bytes_(bytes) {}

  // The next 57 bits or more, the first one on top. Past the end every bit is 0 and Ok() turns false.
  uint64_t Peek() const {
    const size_t at = position_ >> 3;
    const uint64_t word = at + 8 <= bytes_.size() ? LoadBe64(bytes_.data() + at) : PeekTail(at);
    return word << (position_ & 7);
  }
  void Skip(size_t count) { position_ += count; }

  uint32_t Bits(int count) {  // 1 to 32
    const uint64_t window = Peek();
    Skip(count);
    return static_cast<uint32_t>(window >> (64 - count));
  }
  bool Flag() { return Bits(1) != 0; }
  void Align() { position_ = (position_ + 7) & ~size_t{7}; }

  size_t Position() const { return position_; }
  bool Ok() const { return position_ <= bytes_.size() * 8; }

 private:
  static uint64_t LoadBe64(const uint8_t* p) { return uint64_t{LoadBe32(p)} << 32 | LoadBe32(p + 4); }
  uint64_t PeekTail(size_t at) const {
    uint64_t word = 0;
    for (size_t i = 0; i < 8; ++i) word = word << 8 | (at + i < bytes_.size() ? bytes_[at + i] : 0);
    return word;
  }

  ByteSpan bytes_;
  size_t position_ = 0;
};

}  // namespace tessel
