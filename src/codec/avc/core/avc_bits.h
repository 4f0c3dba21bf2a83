// NAL units of a byte stream and the reader of a slice's bits. The reader never leaves its unit: past the end it gives
// zero bits, and its position tells how far it went.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "core/bytes/byte_reader.h"

namespace tessel {

// nal_unit_type; the decoder passes over all others.
enum AvcNalUnitType : uint8_t { kNalSlice = 1, kNalIdrSlice = 5, kNalSps = 7, kNalPps = 8 };

struct AvcNalUnit {
  size_t offset = 0;  // of the payload, which follows start code and header byte
  size_t size = 0;    // of the payload, without the zero bytes that may trail it
  uint8_t nal_ref_idc = 0;
  uint8_t nal_unit_type = 0;  // 0 also when no unit was left

  bool IsSlice() const { return nal_unit_type == kNalSlice || nal_unit_type == kNalIdrSlice; }
};

// The first unit at or after `at`; moves `at` behind it.
AvcNalUnit AVCDEC_FindStartCode(ByteSpan stream, size_t& at);

// Takes the 3 of every 00 00 03 out, in place. Returns the new size.
size_t AVCDEC_RemoveEmulationBytes(uint8_t* data, size_t size);

class AvcBitReader {
 public:
  static constexpr int kRefilledBits = 56;

  AvcBitReader() = default;
  // Over an RBSP: emulation bytes are gone already.
  explicit AvcBitReader(ByteSpan rbsp);

  // The next bits, first bit on top. After Refill() at least kRefilledBits of them are there, so code that knows how
  // many it takes calls Refill() once, then Window() and Drop().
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

  // How many bits lie between the position and the rbsp_stop_one_bit; negative behind it.
  ptrdiff_t BitsLeft() const { return static_cast<ptrdiff_t>(end_ - 8 * at_) + left_; }

  // The bytes from the position on, which must be aligned.
  ByteSpan Rest() const;
  void SkipBytes(size_t count);

 private:
  // Static, so that a reader can stay in registers.
  static uint64_t LoadTail(const uint8_t* data, size_t size, size_t at);

  uint64_t window_ = 0;  // bits below the top left_ ones are already right or zero
  const uint8_t* data_ = nullptr;
  size_t at_ = 0;  // next byte to load
  size_t size_ = 0;
  int left_ = 0;
  size_t end_ = 0;  // bit position of the rbsp_stop_one_bit
};

// 1 to 32 bits.
inline uint32_t AVCDEC_PeekBits(AvcBitReader& bits, int count) {
  if (bits.BitsInWindow() < count) bits.Refill();
  return static_cast<uint32_t>(bits.Window() >> (64 - count));
}
inline uint32_t AVCDEC_ReadBits(AvcBitReader& bits, int count) {
  const uint32_t value = AVCDEC_PeekBits(bits, count);
  bits.Drop(count);
  return value;
}
inline bool AVCDEC_ReadFlag(AvcBitReader& bits) { return AVCDEC_ReadBits(bits, 1) != 0; }
inline void AVCDEC_SkipBits(AvcBitReader& bits, int count) { AVCDEC_ReadBits(bits, count); }
inline void AVCDEC_AlignByte(AvcBitReader& bits) { bits.Drop(bits.BitsInWindow() & 7); }

// Exp-Golomb codes (clause 9.1). A code of more than 31 leading zeros, which only damage makes, gives UINT32_MAX.
uint32_t AvcReadLongUe(AvcBitReader& bits);
inline uint32_t AVCDEC_ReadUe(AvcBitReader& bits) {
  bits.Refill();
  const int length = 2 * std::countl_zero(bits.Window() | 1) + 1;
  if (length > AvcBitReader::kRefilledBits) return AvcReadLongUe(bits);
  const uint32_t code = static_cast<uint32_t>(bits.Window() >> (64 - length));
  bits.Drop(length);
  return code - 1;
}
inline int32_t AVCDEC_ReadSe(AvcBitReader& bits) {
  const uint32_t code = AVCDEC_ReadUe(bits);
  const uint32_t negative = (code & 1) - 1;  // all ones for the even codes
  return static_cast<int32_t>(((code - code / 2) ^ negative) - negative);
}
// coded_block_pattern, -1 when the code is no valid one.
int AVCDEC_ReadMe(AvcBitReader& bits, bool intra_nxn);

}  // namespace tessel
