#pragma once

#include <cstdint>
#include <random>

namespace tessel::test::avc {

// A random number generator that returns the same numbers with every standard library.
class Dice {
 public:
  explicit Dice(uint32_t seed) : engine_(seed) {}
  int Between(int low, int high) { return low + static_cast<int>(engine_() % static_cast<uint32_t>(high - low + 1)); }
  bool OneIn(int count) { return Between(1, count) == 1; }
  template <class Range>
  auto Pick(const Range& range) {
    return range[Between(0, static_cast<int>(std::size(range)) - 1)];
  }

 private:
  std::mt19937 engine_;
};

}  // namespace tessel::test::avc
