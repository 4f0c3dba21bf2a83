#include "decoder/audio/g7221/spectrum.h"

#include <algorithm>
#include <climits>

#include "codec/common/slice_reader.h"
#include "decoder/audio/g7221/code_books.h"

namespace tessel::g7221 {

namespace {

constexpr int kRegionSize = 20;
constexpr int kLowestPower = -15, kHighestPower = 24;
constexpr int kHighestControl = 15;
constexpr int kFirstNoisy = 5;  // the first category whose zero coefficients are replaced by noise
constexpr int kExpectedBits[kNoiseOnly + 1] = {52, 47, 43, 37, 29, 22, 16, 0};

using ByRegion = std::array<int, kRegions>;

// Returns 2^(power / 2), rounded.
int Deviation(int power) {
  static constexpr int16_t kFromMinus2[] = {1,  1,  1,   1,   2,   3,   4,   6,   8,    11,   16,   23,   32,  45,
                                            64, 91, 128, 181, 256, 362, 512, 724, 1024, 1448, 2048, 2896, 4096};
  return power < -2 ? 0 : kFromMinus2[power + 2];
}

// Reads the power of each region. Returns false if one is out of range. The powers have at most 213 bits, less than the
// shortest frame, so the end of the data need not be checked.
bool ReadPowers(SliceReader& bits, ByRegion* powers) {
  int power = static_cast<int>(bits.Bits(5)) - 7;
  (*powers)[0] = power;
  for (int region = 1; region < kRegions; ++region) {
    bits.Refill();
    const Code step = kPowerBooks[region - 1].Find(bits.Window());
    bits.Drop(step.length);
    power += step.value;
    if (power < kLowestPower || power > kHighestPower) return false;
    (*powers)[region] = power;
  }
  return true;
}

// Returns the largest shift with which the transform does not overflow.
int MagnitudeShift(const ByRegion& powers) {
  int sum = 0;
  for (const int power : powers) sum += Deviation(power);
  int shift = 9;
  for (int top = std::ranges::max(powers); shift >= 0 && (sum >= 8 || top > 4); top -= 2, sum >>= 1) --shift;
  return shift;
}

ByRegion CategoriesAt(int offset, const ByRegion& powers) {
  ByRegion categories;
  for (int r = 0; r < kRegions; ++r) categories[r] = std::clamp((offset - powers[r]) >> 1, 0, kNoiseOnly);
  return categories;
}

int Cost(const ByRegion& categories) {
  int bits = 0;
  for (const int category : categories) bits += kExpectedBits[category];
  return bits;
}

// Returns the region that most needs a category with more bits, or -1 if none can have one.
int RegionToEnrich(const ByRegion& powers, const ByRegion& categories) {
  int found = -1, most = INT_MIN;
  for (int r = 0; r < kRegions; ++r) {
    const int need = categories[r] > 0 ? powers[r] + 2 * categories[r] : INT_MIN;
    if (need > most) {
      most = need;
      found = r;
    }
  }
  return found;
}

// Returns the region that would suffer least from a category with fewer bits, or -1 if none can have one.
int RegionToThin(const ByRegion& powers, const ByRegion& categories) {
  int found = -1, least = INT_MAX;
  for (int r = kRegions - 1; r >= 0; --r) {
    const int need = categories[r] < kNoiseOnly ? powers[r] + 2 * categories[r] : INT_MAX;
    if (need < least) {
      least = need;
      found = r;
    }
  }
  return found;
}

// Finds the categories that the encoder has chosen. It tried sixteen sets of categories around the frame's budget of
// bits, each with fewer bits for one region than the set before, and `control` says which set it took.
bool Categorise(const ByRegion& powers, int bits_left, int control, ByRegion* categories) {
  const int budget = bits_left > kFrameSamples ? kFrameSamples + ((bits_left - kFrameSamples) * 5 >> 3) : bits_left;
  int offset = -32;
  for (int step = 32; step > 0; step >>= 1) {
    if (Cost(CategoriesAt(offset + step, powers)) >= budget - 32) offset += step;
  }
  ByRegion rich = CategoriesAt(offset, powers), poor = rich;
  int both_costs = 2 * Cost(rich);
  int order[2 * kHighestControl];  // the regions in which successive sets differ; filled from the middle outwards
  int front = kHighestControl, back = kHighestControl;
  while (back - front < kHighestControl) {
    const bool enrich = both_costs <= 2 * budget;
    const int region = enrich ? RegionToEnrich(powers, rich) : RegionToThin(powers, poor);
    if (region < 0) return false;
    int& category = (enrich ? rich : poor)[region];
    both_costs -= kExpectedBits[category];
    category += enrich ? -1 : 1;
    both_costs += kExpectedBits[category];
    order[enrich ? --front : back++] = region;
  }
  for (int i = 0; i < control; ++i) ++rich[order[front + i]];
  *categories = rich;
  return true;
}

// Reads the coefficients of a region. Returns false if the frame ends before the region does.
bool ReadRegion(SliceReader& bits, int* bits_left, const Quantiser& quantiser, int deviation, int16_t* values) {
  for (const int16_t* end = values + kRegionSize; values < end;) {
    bits.Refill();
    const uint64_t window = bits.Window();
    const Code code = quantiser.book.Find(window);
    if (code.length > *bits_left) {
      *bits_left = 0;
      return false;
    }
    bits.Drop(code.length);
    *bits_left -= code.length;

    uint64_t signs = window << code.length;
    int sign_count = 0;
    for (int digit = quantiser.vector_size - 1; digit >= 0; --digit) {
      const int level = code.value >> 4 * digit & 15;
      const int magnitude = deviation * quantiser.levels[level] >> 12;
      *values++ = static_cast<int16_t>(signs >> 63 ? magnitude : -magnitude);
      signs <<= magnitude != 0;  // if a level is rounded to 0, the next one uses its sign bit
      sign_count += level != 0;
    }
    if (sign_count > *bits_left) return false;
    bits.Drop(sign_count);
    *bits_left -= sign_count;
  }
  return true;
}

void FillNoise(int category, int deviation, NoiseSigns* noise, int16_t* values) {
  static constexpr int kShare[] = {5793, 8192, 23170};
  const int magnitude = deviation * kShare[category - kFirstNoisy] >> 15;
  for (int half = 0; half < 2; ++half) {
    int signs = noise->Next();
    for (int i = 0; i < kRegionSize / 2; ++i, ++values) {
      if (*values != 0) continue;
      *values = static_cast<int16_t>(signs & 1 ? magnitude : -magnitude);
      signs >>= 1;
    }
  }
}

bool AllOnes(SliceReader& bits, int count) {
  for (; count > 0; --count) {
    if (!bits.Flag()) return false;
  }
  return true;
}

}  // namespace

uint16_t NoiseSigns::Next() {
  auto word = static_cast<uint16_t>(seeds_[0] + seeds_[3]);
  if (word >= 0x8000) ++word;
  seeds_ = {word, seeds_[0], seeds_[1], seeds_[2]};
  return word;
}

bool ReadSpectrum(ByteSpan frame, NoiseSigns* noise, Spectrum* spectrum) {
  uint8_t in_order[kLongestFrame];  // a frame consists of little-endian 16-bit words
  for (size_t i = 0; i < frame.size(); ++i) in_order[i] = frame[i ^ 1];
  SliceReader bits({in_order, frame.size()});

  ByRegion powers, categories;
  if (!ReadPowers(bits, &powers)) return false;
  const auto control = static_cast<int>(bits.Bits(4));
  auto bits_left = static_cast<int>(bits.BitsLeft());
  if (!Categorise(powers, bits_left, control, &categories)) return false;
  spectrum->shift = MagnitudeShift(powers);

  for (int r = 0; r < kRegions; ++r) {
    int16_t* values = &spectrum->coefficients[r * kRegionSize];
    const int deviation = Deviation(powers[r] + 2 * spectrum->shift);
    if (categories[r] < kNoiseOnly && !ReadRegion(bits, &bits_left, kQuantisers[categories[r]], deviation, values)) {
      std::fill_n(values, kRegionSize, 0);
      std::fill(categories.begin() + r, categories.end(), kNoiseOnly);
      --bits_left;
    }
    if (categories[r] >= kFirstNoisy) FillNoise(categories[r], deviation, noise, values);
  }
  // An encoder fills the rest of its frame with ones. It runs out of bits only if even the last set of categories
  // needed too many.
  return bits_left < 0 ? control == kHighestControl : AllOnes(bits, bits_left);
}

}  // namespace tessel::g7221
