// NAL units of a byte stream and the reader of their bits. The reader never leaves its unit: past the end it gives zero
// bits, and Position() tells how far it went.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace tessel {

// One unit of a byte stream, start code left out.
struct AvcNalUnit {
  size_t offset = 0;  // of the header byte
  size_t size = 0;    // 0: there was none
  int nal_ref_idc = 0;
  int nal_unit_type = 0;
};

// The first unit at or after `at`; moves `at` behind it.
AvcNalUnit AVCDEC_FindStartCode(const uint8_t* stream, size_t size, size_t& at);

// Takes the 3 of every 00 00 03 out, in place. Returns the new size.
size_t AVCDEC_RemoveEmulationBytes(uint8_t* data, size_t size);

class AvcBitReader {
 public:
  AvcBitReader() = default;
  // Over an RBSP: emulation bytes are gone already.
  AvcBitReader(const uint8_t* data, size_t size);

  // The next bits, first bit on top. After Refill() at least 56 of them are there. A loop that knows how many bits it
  // takes calls Refill() once, then Window() and Drop().
  void Refill() {
    if (at_ + 8 <= size_) [[likely]] {
      uint64_t next;
      std::memcpy(&next, data_ + at_, 8);
      window_ |= __builtin_bswap64(next) >> left_;
    } else {
      window_ |= Tail() >> left_;
    }
    at_ += (63 - left_) >> 3;
    left_ |= 56;
  }
  uint64_t Window() const { return window_; }
  void Drop(int count) {
    window_ <<= count;
    left_ -= count;
  }

  // 1 to 32 bits.
  uint32_t PeekBits(int count) {
    if (left_ < count) Refill();
    return static_cast<uint32_t>(window_ >> (64 - count));
  }
  uint32_t ReadBits(int count) {
    const uint32_t value = PeekBits(count);
    Drop(count);
    return value;
  }
  bool ReadFlag() { return ReadBits(1) != 0; }
  void SkipBits(int count) { ReadBits(count); }
  void AlignByte() { Drop(left_ & 7); }

  // Exp-Golomb codes (clause 9.1). A code of more than 31 leading zeros, which only damage makes, gives UINT32_MAX.
  uint32_t ReadUe() {
    if (left_ < 32) Refill();
    const int zeros = std::countl_zero(window_ | 1);
    if (2 * zeros + 1 > left_) [[unlikely]]
      return LongUe();
    const uint32_t value = static_cast<uint32_t>(window_ >> (63 - 2 * zeros)) - 1;
    Drop(2 * zeros + 1);
    return value;
  }
  int32_t ReadSe() {
    const uint32_t code = ReadUe();
    return static_cast<int32_t>(code & 1 ? code / 2 + 1 : 0 - code / 2);
  }
  // coded_block_pattern, -1 when the code is no valid one (Table 9-4).
  int ReadMe(bool intra);

  // In bits from the start of the unit; End() is the place of the rbsp_stop_one_bit.
  size_t Position() const { return 8 * at_ - left_; }
  size_t End() const { return end_; }
  bool MoreData() const { return Position() < end_; }

  // The byte at the position, which must be aligned, and how many there are from it on.
  const uint8_t* Bytes() const { return data_ + BytePosition(); }
  size_t BytesLeft() const { return size_ - BytePosition(); }
  // Goes on `count` bytes behind Bytes().
  void SkipBytes(size_t count);

 private:
  size_t BytePosition() const { return Position() / 8 < size_ ? Position() / 8 : size_; }
  uint64_t Tail() const;
  uint32_t LongUe();

  const uint8_t* data_ = nullptr;
  size_t size_ = 0;
  size_t end_ = 0;
  size_t at_ = 0;        // next byte to load
  uint64_t window_ = 0;  // bits below the top left_ ones are already right or zero
  int left_ = 0;
};

}  // namespace tessel
