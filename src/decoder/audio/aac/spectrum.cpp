#include "decoder/audio/aac/spectrum.h"

#include <bit>
#include <cmath>

#include "decoder/audio/aac/huffman.h"

namespace tessel::aac {

namespace {

constexpr int32_t kEscape = 16;
constexpr int kMaxEscapePrefix = 8;  // an escaped value has 13 bits at most
constexpr int kMaxQuantised = 8191;

// 2^(0/4) to 2^(3/4) with 30 fraction bits
constexpr int64_t kQuarterPowers[] = {1073741824, 1276901417, 1518500250, 1805811301};

int32_t Saturate(int64_t value) {
  return static_cast<int32_t>(std::clamp<int64_t>(value, -kSpectrumLimit, kSpectrumLimit));
}
int64_t RoundedShift(int64_t value, int shift) { return (value + (int64_t{1} << shift >> 1)) >> shift; }

// A table of q^(4/3), in which small values have more fraction bits.
struct Powers {
  static constexpr int kSmall = 256;
  static constexpr int kSmallBits = 20;
  static constexpr int kLargeBits = 13;

  Powers() {
    for (int q = 0; q < kSmall; ++q) {
      small[q] = static_cast<int32_t>(std::lrint(std::pow(q, 4.0 / 3) * (1 << kSmallBits)));
    }
    for (int q = 0; q <= kMaxQuantised; ++q) {
      large[q] = static_cast<int32_t>(std::lrint(std::pow(q, 4.0 / 3) * (1 << kLargeBits)));
    }
  }
  int32_t small[kSmall];
  int32_t large[kMaxQuantised + 1];
};

// Reads the values of a band. A refilled window always holds a whole code with its signs and escapes. Returns false if
// an escape is invalid.
template <int kValues, int kBias, bool kEscapes = false>
bool ReadBand(SliceReader& bits, const HuffmanBook& book, int32_t* out, const int32_t* end) {
  constexpr int kFieldBits = kValues == 4 ? 2 : 5;
  for (; out < end; out += kValues) {
    bits.Refill();
    uint64_t window = bits.Window();
    int used;
    const int packed = static_cast<int>(book.Find(window, &used));
    window <<= used;
    for (int i = 0; i < kValues; ++i) {
      const int value = packed >> ((kValues - 1 - i) * kFieldBits) & ((1 << kFieldBits) - 1);
      if constexpr (kBias != 0) {
        out[i] = value - kBias;
      } else {
        const int negative = static_cast<int>(window >> 63);
        out[i] = (value ^ -negative) + negative;
        const int sign_bits = value != 0;
        window <<= sign_bits;
        used += sign_bits;
      }
    }
    if constexpr (kEscapes) {
      for (int i = 0; i < kValues; ++i) {
        if (std::abs(out[i]) != kEscape) continue;
        const int prefix = std::countl_one(window);
        if (prefix > kMaxEscapePrefix) return false;
        const int value_bits = prefix + 4;
        window <<= prefix + 1;
        const int value = (1 << value_bits) + static_cast<int>(window >> (64 - value_bits));
        window <<= value_bits;
        used += prefix + 1 + value_bits;
        out[i] = out[i] < 0 ? -value : value;
      }
    }
    bits.Drop(used);
  }
  return true;
}

uint32_t MakeNoise(uint32_t generator, int energy, int32_t* out, const int32_t* end) {
  int64_t sum = 1;
  for (int32_t* value = out; value < end; ++value) {
    generator = generator * 1664525 + 1013904223;
    *value = static_cast<int32_t>(generator) >> 16;
    sum += int64_t{*value} * *value;
  }
  const double scale = std::exp2(std::clamp(energy, -100, 155) / 4.0 + kFractionBits) / std::sqrt(sum);
  for (; out < end; ++out) *out = Saturate(static_cast<int64_t>(*out * scale));
  return generator;
}

}  // namespace

bool ReadSpectrum(SliceReader& bits, Channel* channel) {
  const std::array<HuffmanBook, 12>& books = HuffmanBooks();
  int32_t* spectrum = channel->spectrum;
  std::fill_n(spectrum, kBlockSamples, 0);
  bool valid = true;
  channel->window.ForEachBand([&](int band, int begin, int end) {
    int32_t* out = spectrum + begin;
    const int32_t* out_end = spectrum + end;
    const int codebook = channel->codebook[band];
    switch (codebook) {
      case 1:
      case 2:
        ReadBand<4, 1>(bits, books[codebook], out, out_end);
        break;
      case 3:
      case 4:
        ReadBand<4, 0>(bits, books[codebook], out, out_end);
        break;
      case 5:
      case 6:
        ReadBand<2, 4>(bits, books[codebook], out, out_end);
        break;
      case 7:
      case 8:
      case 9:
      case 10:
        ReadBand<2, 0>(bits, books[codebook], out, out_end);
        break;
      case kEscapeBook:
        valid = ReadBand<2, 0, true>(bits, books[codebook], out, out_end) && valid;
    }
  });
  return valid;
}

void AddPulses(std::span<const Pulse> pulses, Channel* channel) {
  for (const Pulse& pulse : pulses) {
    int32_t& value = channel->spectrum[pulse.position];
    value += value > 0 ? pulse.amplitude : -pulse.amplitude;
    value = std::clamp(value, -kMaxQuantised, kMaxQuantised);
  }
}

void ScaleSpectrum(Channel* channel) {
  static const Powers powers;
  channel->window.ForEachBand([&](int band, int begin, int end) {
    const int codebook = channel->codebook[band];
    if (codebook == kZeroBand || codebook > kEscapeBook) return;
    const int quarters = channel->scale[band] - 100;
    const int64_t factor = kQuarterPowers[quarters & 3];
    const int small_shift = std::min(Powers::kSmallBits + 30 - kFractionBits - (quarters >> 2), 62);
    const int large_shift = std::min(Powers::kLargeBits + 30 - kFractionBits - (quarters >> 2), 62);
    for (int32_t* value = channel->spectrum + begin; value < channel->spectrum + end; ++value) {
      const int q = std::abs(*value);
      const int32_t scaled = Saturate(q < Powers::kSmall ? RoundedShift(powers.small[q] * factor, small_shift)
                                                         : RoundedShift(powers.large[q] * factor, large_shift));
      *value = *value < 0 ? -scaled : scaled;
    }
  });
}

void FillNoise(const PairInfo& pair, uint32_t* generator, Channel* left, Channel* right) {
  left->window.ForEachBand([&](int band, int begin, int end) {
    const uint32_t before = *generator;
    const bool left_noise = left->codebook[band] == kNoise;
    if (left_noise) *generator = MakeNoise(before, left->scale[band], left->spectrum + begin, left->spectrum + end);
    if (!right || right->codebook[band] != kNoise) return;
    const bool same = left_noise && pair.joined[band];
    const uint32_t after =
        MakeNoise(same ? before : *generator, right->scale[band], right->spectrum + begin, right->spectrum + end);
    if (!same) *generator = after;
  });
}

void SplitPair(const PairInfo& pair, Channel* left, Channel* right) {
  left->window.ForEachBand([&](int band, int begin, int end) {
    const int codebook = right->codebook[band];
    if (codebook == kIntensity || codebook == kIntensityInverted) {
      const bool negative = (codebook == kIntensityInverted) != (pair.inverts && pair.joined[band]);
      const int quarters = -std::clamp<int>(right->scale[band], -120, 120);
      const int64_t factor = negative ? -kQuarterPowers[quarters & 3] : kQuarterPowers[quarters & 3];
      const int shift = 30 - (quarters >> 2);
      for (int i = begin; i < end; ++i) {
        right->spectrum[i] = Saturate(RoundedShift(left->spectrum[i] * factor, shift));
      }
    } else if (pair.joined[band] && codebook != kNoise && left->codebook[band] < kNoise) {
      for (int i = begin; i < end; ++i) {
        const int64_t middle = left->spectrum[i];
        const int64_t side = right->spectrum[i];
        left->spectrum[i] = Saturate(middle + side);
        right->spectrum[i] = Saturate(middle - side);
      }
    }
  });
}

void ApplyTns(Channel* channel) {
  for (const TnsFilter& filter : std::span(channel->tns, channel->tns_filters)) {
    if (filter.end <= filter.begin) continue;
    const int order = filter.order;
    double predictor[13] = {1};
    for (int m = 1; m <= order; ++m) {
      const double reflection = filter.reflection[m - 1];
      double longer[13];
      for (int i = 1; i < m; ++i) longer[i] = predictor[i] + reflection * predictor[m - i];
      std::copy(longer + 1, longer + m, predictor + 1);
      predictor[m] = reflection;
    }
    // The factors have as many fraction bits as possible without the sum of all products exceeding 64 bits.
    double sum = 0;
    for (int i = 0; i <= order; ++i) sum += std::abs(predictor[i]);
    const int shift = 31 - std::ilogb(sum);
    int64_t factors[13];
    for (int i = 1; i <= order; ++i) factors[i] = std::llrint(std::ldexp(predictor[i], shift));

    const int step = filter.downwards ? -1 : 1;
    int32_t* const values = channel->spectrum;
    int at = filter.downwards ? filter.end - 1 : filter.begin;  // an index, because it may end up before the spectrum
    for (int n = 0; n < filter.end - filter.begin; ++n, at += step) {
      int64_t filtered = int64_t{values[at]} << shift;
      for (int i = 1; i <= std::min(order, n); ++i) filtered -= factors[i] * values[at - i * step];
      values[at] = Saturate(RoundedShift(filtered, shift));
    }
  }
}

}  // namespace tessel::aac
