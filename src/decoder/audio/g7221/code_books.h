// The Huffman codes and quantiser levels of ITU-T G.722.1.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

namespace tessel::g7221 {

inline constexpr int kRegions = 14;
inline constexpr int kNoiseOnly = 7;  // the last category, which has no bits in the frame
inline constexpr int kLongestCode = 16;

struct Code {
  int32_t value;
  int32_t length;
};

class CodeBook {
 public:
  // `codes` must be sorted by their bits, from the all-zero code upwards. `starts` contains these bits, left-aligned.
  constexpr CodeBook(std::span<const Code> codes, std::span<const uint16_t> starts)
      : codes_(codes.data()), starts_(starts.data()) {
    uint16_t place = 0;
    for (size_t byte = 0; byte < first_.size(); ++byte) {
      while (place + 1u < starts.size() && starts[place + 1] <= byte << 8) ++place;
      first_[byte] = place;
    }
  }

  // Returns the code at the top of the window. Every sequence of bits begins with a valid code.
  Code Find(uint64_t window) const {
    const auto bits = static_cast<uint16_t>(window >> (64 - kLongestCode));
    const int first = first_[bits >> 8];
    if (codes_[first].length <= 8) return codes_[first];
    return codes_[std::upper_bound(starts_ + first, starts_ + first_[(bits >> 8) + 1] + 1, bits) - starts_ - 1];
  }

 private:
  const Code* codes_;
  const uint16_t* starts_;
  // For each value of the next byte, the index of the first code that it may belong to. The last element is the index
  // of the last code.
  std::array<uint16_t, 257> first_{};
};

// How a category codes its coefficients. Each code stands for a vector of them. Its value has one hexadecimal digit per
// coefficient, the number of its level, with the lowest frequency first.
struct Quantiser {
  int vector_size;
  int16_t levels[14];  // in units of 1/4096 of the region's standard deviation
  CodeBook book;
};

extern const CodeBook kPowerBooks[kRegions - 1];  // for the difference in power between neighbouring regions
extern const Quantiser kQuantisers[kNoiseOnly];

}  // namespace tessel::g7221
