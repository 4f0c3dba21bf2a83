// Reads untrusted bytes without ever overrunning them. Past the end, every value reads as 0 and Ok() returns false.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace tessel {

using ByteSpan = std::span<const uint8_t>;

// Unlike ByteReader, these functions don't check bounds. The caller must know that `p` points to enough bytes.
inline uint16_t LoadLe16(const uint8_t* p) { return static_cast<uint16_t>(p[0] | p[1] << 8); }
inline uint32_t LoadLe32(const uint8_t* p) { return LoadLe16(p) | uint32_t{LoadLe16(p + 2)} << 16; }
inline uint16_t LoadBe16(const uint8_t* p) { return static_cast<uint16_t>(p[0] << 8 | p[1]); }
inline uint32_t LoadBe32(const uint8_t* p) { return uint32_t{LoadBe16(p)} << 16 | LoadBe16(p + 2); }
inline void StoreLe16(uint8_t* p, uint32_t v) {
  p[0] = static_cast<uint8_t>(v);
  p[1] = static_cast<uint8_t>(v >> 8);
}
inline void StoreLe32(uint8_t* p, uint32_t v) {
  StoreLe16(p, v);
  StoreLe16(p + 2, v >> 16);
}
inline void StoreBe16(uint8_t* p, uint32_t v) {
  p[0] = static_cast<uint8_t>(v >> 8);
  p[1] = static_cast<uint8_t>(v);
}
inline void StoreBe32(uint8_t* p, uint32_t v) {
  StoreBe16(p, v >> 16);
  StoreBe16(p + 2, v);
}

class ByteReader {
 public:
  ByteReader() = default;
  explicit ByteReader(ByteSpan bytes) : bytes_(bytes) {}
  ByteReader(const void* data, size_t size) : bytes_(static_cast<const uint8_t*>(data), size) {}

  // Big-endian values, as in MPEG streams, RTP and MP4 files.
  uint8_t U8() { return static_cast<uint8_t>(Big(1)); }
  uint16_t U16() { return static_cast<uint16_t>(Big(2)); }
  uint32_t U24() { return static_cast<uint32_t>(Big(3)); }
  uint32_t U32() { return static_cast<uint32_t>(Big(4)); }
  uint64_t U64() { return Big(8); }
  // Little-endian values, as in the native format and AVI files.
  uint16_t L16() {
    const ByteSpan bytes = Take(2);
    return bytes.empty() ? 0 : LoadLe16(bytes.data());
  }
  uint32_t L32() {
    const ByteSpan bytes = Take(4);
    return bytes.empty() ? 0 : LoadLe32(bytes.data());
  }
  uint64_t L64() {  // past the end, the lower half may still be read
    const uint64_t low = L32();
    return low | uint64_t{L32()} << 32;
  }

  void Skip(uint64_t count) { Take(count); }
  // Returns a view of the next `count` bytes, or an empty one if fewer are left.
  ByteSpan Take(uint64_t count) {
    if (count > Left()) {
      at_ = bytes_.size();
      ok_ = false;
      return {};
    }
    const ByteSpan part = bytes_.subspan(at_, count);
    at_ += count;
    return part;
  }
  ByteSpan Rest() const { return bytes_.subspan(at_); }
  void Seek(uint64_t position) {
    ok_ = ok_ && position <= bytes_.size();
    at_ = position <= bytes_.size() ? position : bytes_.size();
  }

  size_t Position() const { return at_; }
  size_t Left() const { return bytes_.size() - at_; }
  // Whether at least `count` entries of `entry_size` bytes are left.
  bool Fits(uint64_t count, uint64_t entry_size = 1) const { return entry_size == 0 || count <= Left() / entry_size; }
  bool Ok() const { return ok_; }

 private:
  uint64_t Big(size_t count) {
    uint64_t value = 0;
    for (const uint8_t byte : Take(count)) value = value << 8 | byte;
    return value;
  }
  ByteSpan bytes_;
  size_t at_ = 0;
  bool ok_ = true;
};

}  // namespace tessel
