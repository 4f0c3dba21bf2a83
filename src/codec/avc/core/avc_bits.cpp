#include "codec/avc/core/avc_bits.h"

#include <algorithm>

namespace tessel {
namespace {

// Table 9-4 for ChromaArrayType 1: {Intra_4x4 and Intra_8x8, Inter} by codeNum.
constexpr uint8_t kCodedBlockPattern[48][2] = {
    {47, 0},  {31, 16}, {15, 1},  {0, 2},   {23, 4},  {27, 8},  {29, 32}, {30, 3},  {7, 5},   {11, 10},
    {13, 12}, {14, 15}, {39, 47}, {43, 7},  {45, 11}, {46, 13}, {16, 14}, {3, 6},   {5, 9},   {10, 31},
    {12, 35}, {19, 37}, {21, 42}, {26, 44}, {28, 33}, {35, 34}, {37, 36}, {42, 40}, {44, 39}, {1, 43},
    {2, 45},  {4, 46},  {8, 17},  {17, 18}, {18, 20}, {20, 24}, {24, 19}, {6, 21},  {9, 26},  {22, 28},
    {25, 23}, {32, 27}, {33, 29}, {34, 30}, {36, 22}, {40, 25}, {38, 38}, {41, 41}};

// The place of the next 00 00 01 at or after `at`, or `size`.
size_t FindPrefix(const uint8_t* data, size_t size, size_t at) {
  while (at + 3 <= size) {
    const uint8_t* zero = static_cast<const uint8_t*>(std::memchr(data + at, 0, size - 2 - at));
    if (zero == nullptr) break;
    at = static_cast<size_t>(zero - data);
    if (data[at + 1] == 0 && data[at + 2] == 1) return at;
    // The next byte may start a prefix only if it is zero itself.
    at += data[at + 1] == 0 ? 1 : 2;
  }
  return size;
}

}  // namespace

AvcNalUnit AVCDEC_FindStartCode(const uint8_t* stream, size_t size, size_t& at) {
  const size_t start = FindPrefix(stream, size, at) + 3;
  if (start >= size) {
    at = size;
    return {};
  }
  at = FindPrefix(stream, size, start);
  size_t end = at;
  while (end > start + 1 && stream[end - 1] == 0) --end;  // trailing_zero_8bits, zero_byte
  return {start, end - start, stream[start] >> 5 & 3, stream[start] & 31};
}

size_t AVCDEC_RemoveEmulationBytes(uint8_t* data, size_t size) {
  size_t from = 0;
  size_t to = 0;
  while (from < size) {
    // Up to the next 00 00 03, in one move.
    size_t next = from;
    size_t escape = size;
    while (next + 3 <= size) {
      const uint8_t* three = static_cast<const uint8_t*>(std::memchr(data + next + 2, 3, size - 2 - next));
      if (three == nullptr) break;
      next = static_cast<size_t>(three - data) - 2;
      if (data[next] == 0 && data[next + 1] == 0) {
        escape = next + 2;
        break;
      }
      ++next;
    }
    if (to != from) std::memmove(data + to, data + from, escape - from);
    to += escape - from;
    from = escape + 1;
  }
  return to;
}

AvcBitReader::AvcBitReader(const uint8_t* data, size_t size) : data_(data), size_(size) {
  size_t last = size;
  while (last > 0 && data[last - 1] == 0) --last;
  end_ = last == 0 ? 0 : 8 * last - 1 - std::countr_zero(data[last - 1]);
}

int AvcBitReader::ReadMe(bool intra) {
  const uint32_t code = ReadUe();
  return code < 48 ? kCodedBlockPattern[code][intra ? 0 : 1] : -1;
}

void AvcBitReader::SkipBytes(size_t count) {
  at_ = BytePosition() + std::min(count, BytesLeft());
  window_ = 0;
  left_ = 0;
}

uint64_t AvcBitReader::Tail() const {
  uint64_t bits = 0;
  for (size_t i = 0; i < 8; ++i) bits = bits << 8 | (at_ + i < size_ ? data_[at_ + i] : 0);
  return bits;
}

uint32_t AvcBitReader::LongUe() {
  Refill();
  const int zeros = std::countl_zero(window_ | 1);
  if (zeros > 31) {
    Drop(32);
    return UINT32_MAX;
  }
  Drop(zeros);
  Refill();
  const uint64_t code = window_ >> (63 - zeros);
  Drop(zeros + 1);
  return static_cast<uint32_t>(code - 1);
}

}  // namespace tessel
