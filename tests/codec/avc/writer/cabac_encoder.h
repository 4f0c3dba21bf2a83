// The arithmetic encoder that the standard describes (H.264 9.3.4.2), which produces input for the decoder.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "codec/avc/cabac/avc_cabac_tables.h"

namespace tessel::test {

class CabacEncoder {
 public:
  // `state` is 2 * pStateIdx + valMPS.
  void Encode(uint8_t& state, bool bin) {
    const int index = state >> 1, mps = state & 1;
    const uint32_t lps = avc_cabac::kRangeLps[index][range_ >> 6 & 3];
    range_ -= lps;
    if (bin == mps) {
      state = static_cast<uint8_t>(2 * std::min(index + 1, 62) + mps);
    } else {
      low_ += range_;
      range_ = lps;
      state = static_cast<uint8_t>(2 * avc_cabac::kNextLps[index] + (index == 0 ? !mps : mps));
    }
    Renormalise();
  }
  void Bypass(bool bin) {
    low_ = 2 * low_ + (bin ? range_ : 0);
    PutCarry(2);
  }
  // Writes a bin that ends the arithmetic code if it is 1. The code is then padded to a whole byte.
  void Terminate(bool bin) {
    range_ -= 2;
    if (bin) {
      low_ += range_;
      range_ = 2;
    }
    Renormalise();
    if (!bin) return;
    Put(low_ >> 9 & 1);
    Write(low_ >> 8 & 1);
    Write(true);
    while (bits_ % 8 != 0) Write(false);
    *this = CabacEncoder(std::move(bytes));
  }

  CabacEncoder() = default;
  std::vector<uint8_t> bytes;

 private:
  explicit CabacEncoder(std::vector<uint8_t>&& so_far) : bytes(std::move(so_far)) {}

  void Renormalise() {
    while (range_ < 256) {
      range_ *= 2;
      PutCarry(1);
      low_ *= 2;
    }
  }
  // Writes the highest bit of low_, or counts it as outstanding if a later carry may still change it. `scale` is 2 if
  // low_ has already been doubled.
  void PutCarry(uint32_t scale) {
    if (low_ >= 512 * scale) {
      low_ -= 512 * scale;
      Put(true);
    } else if (low_ < 256 * scale) {
      Put(false);
    } else {
      low_ -= 256 * scale;
      ++outstanding_;
    }
  }
  void Put(bool bit) {
    if (!first_) Write(bit);
    first_ = false;
    for (; outstanding_ > 0; --outstanding_) Write(!bit);
  }
  void Write(bool bit) {
    if (bits_++ % 8 == 0) bytes.push_back(0);
    bytes.back() = static_cast<uint8_t>(bytes.back() | bit << (8 - bits_ % 8) % 8);
  }

  uint32_t low_ = 0, range_ = 510;
  int outstanding_ = 0, bits_ = 0;
  bool first_ = true;
};

}  // namespace tessel::test
