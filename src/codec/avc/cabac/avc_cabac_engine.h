// The arithmetic decoder (clause 9.3.3.2).
//
// offset_ is the standard's codIOffset with bits_ further bits of the stream below it, so a step of the decoder moves
// no stream bits: it compares with range_ << bits_ and lowers bits_. Five bytes are loaded at a time. Past the end of
// the data zero bits follow.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "codec/avc/cabac/avc_cabac_tables.h"

namespace tessel {

// A context's state: 2 * pStateIdx + valMPS. Not a byte, whose stores could change anything for all the compiler knows.
using AvcCabacState = uint16_t;

namespace avc_cabac {

// All that a decision needs to know of a state.
struct Step {
  // By qCodIRangeIdx, 16 bits each: rangeLPS, above it the shift that brings it back to 256 or more.
  uint64_t lps;
  // The states after a most and, above it, after a least probable bin.
  uint16_t next;
};

inline constexpr std::array<Step, 128> kSteps = [] {
  std::array<Step, 128> steps{};
  for (uint32_t state = 0; state < 128; ++state) {
    const uint32_t index = state >> 1, mps = state & 1;
    for (int q = 0; q < 4; ++q) {
      const uint64_t range = kRangeLps[index][q];
      steps[state].lps |= (range | static_cast<uint64_t>(std::countl_zero(range) - 55) << 8) << 16 * q;
    }
    const uint32_t after_most = 2 * (index < 62 ? index + 1 : index) + mps;
    const uint32_t after_least = 2 * kNextLps[index] + (index == 0 ? 1 - mps : mps);
    steps[state].next = static_cast<uint16_t>(after_least << 8 | after_most);
  }
  return steps;
}();

}  // namespace avc_cabac

// Loops work on a copy of their own, which can live in registers.
class AvcCabacEngine {
 public:
  AvcCabacEngine() = default;
  // One member at a time: a wide load has to wait until narrow stores before it have reached the cache.
  AvcCabacEngine(const AvcCabacEngine& other)
      : offset_(Single(other.offset_)),
        range_(Single(other.range_)),
        bits_(Single(other.bits_)),
        end_(Single(other.end_)),
        next_(Single(other.next_)) {}
  AvcCabacEngine& operator=(const AvcCabacEngine& other) {
    Single(offset_) = other.offset_;
    Single(range_) = other.range_;
    Single(bits_) = other.bits_;
    Single(end_) = other.end_;
    Single(next_) = other.next_;
    return *this;
  }

  // False when the data cannot begin like this: codIOffset is 510 or 511.
  bool Start(const uint8_t* data, size_t size) {
    end_ = data + size;
    next_ = -static_cast<ptrdiff_t>(size);
    offset_ = 0;
    range_ = 510;
    bits_ = -9;
    Refill();
    return offset_ >> bits_ < 510;
  }

  uint32_t Decide(AvcCabacState& state) {
    const avc_cabac::Step& step = avc_cabac::kSteps[state];
    const auto lps = static_cast<uint32_t>(step.lps >> (range_ >> 2 & 0x30));
    const uint32_t mps_range = range_ - (lps & 0xFF);
    const int64_t limit = static_cast<int64_t>(mps_range) << bits_;
    const int64_t rest = offset_ - limit;
    const int64_t most = rest >> 63;  // all ones for the most probable bin: nothing here branches on it
    const auto choose = [most](uint32_t a, uint32_t b) { return b ^ ((a ^ b) & static_cast<uint32_t>(most)); };
    offset_ = rest + (limit & most);
    const uint32_t shift = choose(mps_range < 256, lps >> 8 & 7);
    range_ = choose(mps_range, lps & 0xFF) << shift;
    bits_ -= static_cast<int>(shift);
    const uint32_t bin = (state & 1) ^ static_cast<uint32_t>(most + 1);
    state = step.next >> (~most & 8) & 0xFF;
    if (bits_ < kNeeded) Refill();
    return bin;
  }

  uint32_t Bypass() {
    --bits_;
    const int64_t limit = static_cast<int64_t>(range_) << bits_;
    const int64_t rest = offset_ - limit, zero = rest >> 63;
    offset_ = rest + (limit & zero);
    if (bits_ < kNeeded) Refill();
    return static_cast<uint32_t>(zero + 1);
  }

  // end_of_slice_flag and the I_PCM bin. After a 1 only Stopped() may follow.
  bool Terminate() {
    range_ -= 2;
    if (offset_ >= static_cast<int64_t>(range_) << bits_) return true;
    const int shift = range_ < 256;
    range_ <<= shift;
    bits_ -= shift;
    if (bits_ < kNeeded) Refill();
    return false;
  }

  // How many bytes follow the arithmetic code once Terminate() gave 1: its last bit is the last of codIOffset.
  ptrdiff_t BytesLeft() const { return bits_ / 8 - next_; }
  const uint8_t* end() const { return end_; }
  // How many bits were used that lie behind the end.
  ptrdiff_t Overrun() const { return 8 * next_ - bits_; }

 private:
  template <typename T>
  static volatile T& Single(T& member) {
    return member;
  }

  static constexpr int kNeeded = 8;  // a decision takes at most 7 bits
  static constexpr int kLoad = 5;    // bytes

  void Refill() {
    offset_ = offset_ << 8 * kLoad | Load(end_, next_);
    next_ += kLoad;
    bits_ += 8 * kLoad;
  }
  // Out of line, since it is rare and stands at every bin; without the engine, which can so stay in registers.
  static int64_t Load(const uint8_t* end, ptrdiff_t next);

  int64_t offset_ = 0;
  uint32_t range_ = 0;
  int bits_ = 0;
  const uint8_t* end_ = nullptr;
  ptrdiff_t next_ = 0;  // the next byte to load, counted from end_; runs on past it
};

}  // namespace tessel
