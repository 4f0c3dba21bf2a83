#include "codec/common/slice_reader.h"

#include <algorithm>

namespace tessel {
namespace {

constexpr uint8_t kEmulationByte = 3;

// Returns the position of the 3 in the next 00 00 03 at or after `from`, or `size` if there is none.
size_t FindEmulationByte(const uint8_t* data, size_t size, size_t from) {
  for (size_t at = from + 2; at < size; ++at) {
    const void* const three = std::memchr(data + at, kEmulationByte, size - at);
    if (three == nullptr) break;
    at = static_cast<size_t>(static_cast<const uint8_t*>(three) - data);
    if (data[at - 1] == 0 && data[at - 2] == 0) return at;
  }
  return size;
}

}  // namespace

size_t RemoveEmulationBytes(uint8_t* data, size_t size) {
  size_t to = FindEmulationByte(data, size, 0);
  for (size_t from = to + 1; from < size;) {
    const size_t next = FindEmulationByte(data, size, from);
    std::memmove(data + to, data + from, next - from);
    to += next - from;
    from = next + 1;
  }
  return to;
}

SliceReader SliceReader::UpToStopBit(ByteSpan rbsp) {
  size_t last = rbsp.size();
  while (last > 0 && rbsp[last - 1] == 0) --last;  // cabac_zero_words
  SliceReader bits(rbsp);
  bits.end_ = last == 0 ? 0 : 8 * last - 1 - std::countr_zero(rbsp[last - 1]);
  return bits;
}

ByteSpan SliceReader::Rest() const { return ByteSpan(data_, size_).subspan(std::min(at_ - left_ / 8, size_)); }

uint64_t SliceReader::LoadTail(const uint8_t* data, size_t size, size_t at) {
  uint64_t bits = 0;
  for (size_t i = at; i < at + sizeof bits; ++i) bits = bits << 8 | (i < size ? data[i] : 0);
  return bits;
}

uint32_t SliceReader::LongUe() {
  const int zeros = std::countl_zero(Peek(32));
  Drop(zeros);
  return zeros == 32 ? UINT32_MAX : Bits(zeros + 1) - 1;
}

}  // namespace tessel
