#include "codec/avc/core/avc_bits.h"

#include <algorithm>
#include <iterator>

#include "core/bytes/annex_b.h"

namespace tessel {
namespace {

constexpr size_t kStartCodeSize = 3;
constexpr uint8_t kEmulationByte = 3;

// Table 9-4 for ChromaArrayType 1: {Intra_4x4 and Intra_8x8, Inter} by codeNum.
constexpr uint8_t kCodedBlockPattern[48][2] = {
    {47, 0},  {31, 16}, {15, 1},  {0, 2},   {23, 4},  {27, 8},  {29, 32}, {30, 3},  {7, 5},   {11, 10},
    {13, 12}, {14, 15}, {39, 47}, {43, 7},  {45, 11}, {46, 13}, {16, 14}, {3, 6},   {5, 9},   {10, 31},
    {12, 35}, {19, 37}, {21, 42}, {26, 44}, {28, 33}, {35, 34}, {37, 36}, {42, 40}, {44, 39}, {1, 43},
    {2, 45},  {4, 46},  {8, 17},  {17, 18}, {18, 20}, {20, 24}, {24, 19}, {6, 21},  {9, 26},  {22, 28},
    {25, 23}, {32, 27}, {33, 29}, {34, 30}, {36, 22}, {40, 25}, {38, 38}, {41, 41}};

// The place of the 3 in the next 00 00 03 at or after `from`, or `size`.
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

AvcNalUnit AVCDEC_FindStartCode(ByteSpan stream, size_t& at) {
  const size_t header = FindNal(stream, at);
  at = stream.size();
  if (header >= stream.size()) return {};
  if (const size_t next = FindNal(stream, header); next != kNoStartCode) at = next - kStartCodeSize;
  const size_t payload = header + 1;
  size_t end = std::max(at, payload);
  while (end > payload && stream[end - 1] == 0) --end;  // trailing_zero_8bits, zero_byte
  return {payload, end - payload, static_cast<uint8_t>(stream[header] >> 5 & 3),
          static_cast<uint8_t>(AvcNalType(stream[header]))};
}

size_t AVCDEC_RemoveEmulationBytes(uint8_t* data, size_t size) {
  size_t to = FindEmulationByte(data, size, 0);
  for (size_t from = to + 1; from < size;) {
    const size_t next = FindEmulationByte(data, size, from);
    std::memmove(data + to, data + from, next - from);
    to += next - from;
    from = next + 1;
  }
  return to;
}

AvcBitReader::AvcBitReader(ByteSpan rbsp) : data_(rbsp.data()), size_(rbsp.size()) {
  size_t last = size_;
  while (last > 0 && data_[last - 1] == 0) --last;  // cabac_zero_words
  end_ = last == 0 ? 0 : 8 * last - 1 - std::countr_zero(data_[last - 1]);
}

ByteSpan AvcBitReader::Rest() const { return ByteSpan(data_, size_).subspan(std::min(at_ - left_ / 8, size_)); }

void AvcBitReader::SkipBytes(size_t count) {
  at_ += count - left_ / 8;
  window_ = 0;
  left_ = 0;
}

uint64_t AvcBitReader::LoadTail(const uint8_t* data, size_t size, size_t at) {
  uint64_t bits = 0;
  for (size_t i = at; i < at + sizeof bits; ++i) bits = bits << 8 | (i < size ? data[i] : 0);
  return bits;
}

uint32_t AvcReadLongUe(AvcBitReader& bits) {
  const int zeros = std::countl_zero(AVCDEC_PeekBits(bits, 32));
  bits.Drop(zeros);
  return zeros == 32 ? UINT32_MAX : AVCDEC_ReadBits(bits, zeros + 1) - 1;
}

int AVCDEC_ReadMe(AvcBitReader& bits, bool intra_nxn) {
  const uint32_t code = AVCDEC_ReadUe(bits);
  return code < std::size(kCodedBlockPattern) ? kCodedBlockPattern[code][intra_nxn ? 0 : 1] : -1;
}

}  // namespace tessel
