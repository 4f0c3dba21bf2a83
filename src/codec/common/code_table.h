// Variable-length codes, which are written as in their standard and converted to look-up tables at compile time.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "codec/common/slice_reader.h"

namespace tessel {

template <typename Value>
struct CodeWord {
  std::string_view bits;  // such as "0011"
  Value value;
};

// A look-up table indexed by the next kBits bits. Longer code words need a second table, which is indexed by the bits
// after their common `prefix`.
template <int kBits, typename Value = int8_t>
class CodeTable {
 public:
  struct Entry {
    Value value{};
    uint8_t length = 0;  // of the whole word; 0 if these bits do not begin with a word of the table
  };

  template <typename Words>
  constexpr CodeTable(const Words& words, Value invalid, std::string_view prefix = "") {
    entries_.fill({invalid, 0});
    for (const CodeWord<Value>& word : words) {
      if (!word.bits.starts_with(prefix) || word.bits.size() > prefix.size() + kBits) continue;
      size_t first = 0, count = entries_.size();
      for (const char bit : word.bits.substr(prefix.size())) {
        count /= 2;
        if (bit == '1') first += count;
      }
      for (size_t i = first; i < first + count; ++i) entries_[i] = {word.value, static_cast<uint8_t>(word.bits.size())};
    }
  }

  // Returns the entry of the code word at the top of `window`. If the table has a prefix, `window` must begin after it.
  constexpr const Entry& Find(uint64_t window) const { return entries_[window >> (64 - kBits)]; }

  // Reads a code word. If the next bits are not a valid code word, reads nothing and returns `invalid`. The table must
  // not have a prefix.
  Value Read(SliceReader& bits) const {
    const Entry entry = entries_[bits.Peek(kBits)];
    bits.Drop(entry.length);
    return entry.value;
  }

 private:
  std::array<Entry, size_t{1} << kBits> entries_;
};

}  // namespace tessel
