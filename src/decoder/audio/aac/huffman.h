// The Huffman codes of ISO/IEC 14496-3, 4.A.1: one book for scale factors, eleven for spectral values.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace tessel::aac {

class HuffmanBook {
 public:
  // `codes_of_length[n]` is the number of codes with n + 1 bits. `indices` contains the standard's table index of each
  // code, from the all-zero code upwards. `pack` converts an index to the value of the code.
  HuffmanBook(std::span<const uint8_t> codes_of_length, std::span<const uint16_t> indices, uint16_t (*pack)(int index));

  // Returns the value (up to 10 bits) of the code at the top of the window, and the code's length.
  uint32_t Find(uint64_t window, int* length) const {
    const uint32_t entry = short_codes_[window >> (64 - kShortBits)];
    if (entry == 0) [[unlikely]] {
      return FindLong(window, length);
    }
    *length = entry & 15;
    return entry >> 4;
  }

 private:
  static constexpr int kShortBits = 9;
  static constexpr int kLongestCode = 19;

  uint32_t FindLong(uint64_t window, int* length) const;

  // The value and length of a code, indexed by the next bits of the window. 0 for longer codes.
  std::array<uint16_t, 1 << kShortBits> short_codes_{};
  std::array<uint32_t, kLongestCode + 1> codes_end_{};  // one more than the last code of each length
  std::array<int32_t, kLongestCode + 1> code_to_place_{};
  std::array<uint16_t, 17 * 17> values_{};
};

inline constexpr int kScaleBook = 0;
inline constexpr int kEscapeBook = 11;

// The values of book 0 are differences of scale factors, plus 60. In books 1 to 4, a value contains four coefficients
// of 2 bits each, in the others two of 5 bits each, with the first in the high bits. In books 1 and 2 the coefficients
// are stored plus 1, in books 5 and 6 plus 4. In the others, a sign bit follows for each coefficient that is not 0.
const std::array<HuffmanBook, 12>& HuffmanBooks();

}  // namespace tessel::aac
