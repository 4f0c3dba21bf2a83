#include "codec/mjpeg/huffman.h"

#include <algorithm>
#include <cstring>

#include "codec/mjpeg/marker_codes.h"

namespace tessel {
namespace {

// Returns the position of the first 0xFF, or the size if there is none.
size_t FindFf(ByteSpan bytes) {
  const void* const found = bytes.empty() ? nullptr : std::memchr(bytes.data(), 0xFF, bytes.size());
  return found ? static_cast<size_t>(static_cast<const uint8_t*>(found) - bytes.data()) : bytes.size();
}

JpegSymbol SymbolOf(uint8_t value, int code_length) {
  const int size = value & 15;
  return {static_cast<uint8_t>(code_length + size), static_cast<uint8_t>(value >> 4),
          static_cast<uint16_t>((1 << size) - 1)};
}

// Whether the counts describe a valid Huffman code for this number of words. No code word may be all ones (T.81 C.2).
bool IsCode(std::span<const uint8_t, 16> counts, size_t words) {
  int free = 1;
  for (const uint8_t count : counts) {
    free = 2 * free - count;
    words -= count;
    if (free < 1) return false;
  }
  return words == 0;
}

}  // namespace

int MJPEGDEC_FindMarker(ByteReader* bytes) {
  for (;;) {
    bytes->Skip(FindFf(bytes->Rest()));
    if (bytes->Left() < 2) {
      bytes->Skip(bytes->Left());
      return kNoJpegMarker;
    }
    const uint8_t code = bytes->Rest()[1];
    if (code >= kJpegSof0 && code <= kJpegCom) {
      bytes->Skip(2);
      return code;
    }
    bytes->Skip(1);
  }
}

void JpegBitReader::Start(ByteSpan input) {
  input_ = input;
  at_marker_ = false;
  size_ = 0;
  bits = {};
  MJPEGDEC_RemoveStuffing();
}

bool JpegBitReader::Restart() {
  ByteReader bytes(input_);
  const int marker = MJPEGDEC_FindMarker(&bytes);
  if (marker < kJpegRst0 || marker > kJpegRst7) return false;
  Start(bytes.Rest());
  return true;
}

// Moves the unread part to the start of the copy, and fills the rest from the input.
bool JpegBitReader::MJPEGDEC_RemoveStuffing() {
  const ptrdiff_t unread_bits = bits.BitsLeft();
  if (unread_bits < 0) return false;
  if (at_marker_) return true;
  const size_t kept = static_cast<size_t>(unread_bits + 7) / 8;
  std::memmove(copy_, copy_ + size_ - kept, kept);

  for (size_ = kept; size_ < sizeof copy_ && !at_marker_;) {
    const size_t plain = FindFf(input_.first(std::min(input_.size(), sizeof copy_ - size_)));
    std::copy_n(input_.begin(), plain, copy_ + size_);
    size_ += plain;
    input_ = input_.subspan(plain);
    if (size_ == sizeof copy_) break;
    at_marker_ = input_.size() < 2 || input_[1] != 0;
    if (!at_marker_) {
      copy_[size_++] = 0xFF;
      input_ = input_.subspan(2);
    }
  }
  bits = SliceReader({copy_, size_});
  if (unread_bits % 8 != 0) bits.Skip(8 - unread_bits % 8);
  return true;
}

bool MJPEGDEC_BuildHuffTable(std::span<const uint8_t, 16> counts, ByteSpan values, bool is_dc, JpegHuffTable* table) {
  if (values.size() > std::size(table->values) || !IsCode(counts, values.size())) return false;
  if (is_dc && std::ranges::any_of(values, [](uint8_t size) { return size > 15; })) return false;

  table->present = true;
  std::ranges::copy(values, table->values);
  JpegSymbol* look = table->look;
  int code = 0, index = 0;
  for (int length = 1; length <= JpegHuffTable::kLongestCode; ++length, code *= 2) {
    table->value_offset[length] = index - code;
    for (int i = 0; i < counts[length - 1]; ++i, ++code, ++index) {
      if (length > JpegHuffTable::kLookBits) continue;
      look = std::fill_n(look, 1 << (JpegHuffTable::kLookBits - length), SymbolOf(values[index], length));
    }
    table->max_code[length] = code - 1;
  }
  std::fill(look, std::end(table->look), JpegSymbol{});
  return true;
}

JpegSymbol MJPEGDEC_DecodeHuffSlow(const JpegHuffTable& table, uint64_t window) {
  for (int length = JpegHuffTable::kLookBits + 1; length <= JpegHuffTable::kLongestCode; ++length) {
    const auto code = static_cast<int32_t>(window >> (64 - length));
    if (code <= table.max_code[length]) return SymbolOf(table.values[table.value_offset[length] + code], length);
  }
  return {};
}

}  // namespace tessel
