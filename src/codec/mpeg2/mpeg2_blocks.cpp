#include "codec/mpeg2/mpeg2_blocks.h"

#include <algorithm>
#include <cstdlib>

#include "codec/mpeg2/mpeg2_kernels.h"
#include "codec/mpeg2/mpeg2_tables.h"

namespace tessel {
namespace {

using namespace mpeg2;
using CoefficientTable = CodeTable<10, RunLevel>;

constexpr CoefficientTable kCoefficients(kCoefficientWords, kNoCoefficient);
constexpr CoefficientTable kIntraCoefficients(kIntraCoefficientWords, kNoCoefficient);
constexpr int kLongPrefixBits = 7;
constexpr CodeTable<9, RunLevel> kLongCoefficients(kLongCoefficientWords, kNoCoefficient, "0000000");
constexpr CodeTable<10> kLumaDcSizes(kLumaDcSizeWords, 0), kChromaDcSizes(kChromaDcSizeWords, 0);

constexpr int kEscapeBits = 24;  // the longest code: 6 bits of prefix, 6 of run, 12 of level

// The tables and the scale that are needed to read the blocks of a macroblock.
struct Coding {
  const CoefficientTable& codes;
  const uint8_t* scan;
  const uint8_t* matrix;
  int quantiser_scale;
};

// Returns -1 if the bit at position `at` of the window is set, otherwise 0.
int SignAt(uint64_t window, int at) { return static_cast<int>(static_cast<int64_t>(window << at) >> 63); }

// Dequantises the coefficient at scan position `at`, stores it and returns it.
template <bool kIntra>
int Dequantise(const Coding& coding, int at, int level, int sign, int16_t* block) {
  const int place = coding.scan[at], weight = coding.matrix[place] * coding.quantiser_scale;
  const int magnitude = std::min(kIntra ? level * weight >> 4 : (2 * level + 1) * weight >> 5, 2047);
  return block[place] = static_cast<int16_t>((magnitude ^ sign) - sign);
}

// Reads the coefficients from scan position `at` to the end of the block. `sum` is the sum of those before it. Stops
// early at an invalid code, or at a run that extends beyond the block.
template <bool kIntra>
[[gnu::always_inline]] inline void ReadCoefficients(Mpeg2BitReader& bits, const Coding& coding, int at, int sum,
                                                    int16_t* block) {
  for (;; ++at) {
    if (bits.BitsInWindow() < kEscapeBits) bits.Refill();
    const uint64_t window = bits.Window();
    auto [word, length] = coding.codes.Find(window);
    if (at + word.run > 63) [[unlikely]] {
      if (word.run == kEndOfBlock.run) {
        bits.Drop(length);
        block[63] = static_cast<int16_t>(block[63] ^ (~sum & 1));  // mismatch control makes the sum odd
        return;
      }
      if (word.run == kEscape.run) {
        const int level = static_cast<int>(static_cast<int64_t>(window << 12) >> 52);
        bits.Drop(kEscapeBits);
        at += static_cast<int>(window >> 52 & 63);
        if (at > 63) return;
        if (level != 0) sum += Dequantise<kIntra>(coding, at, std::abs(level), level >> 31, block);
        continue;
      }
      if (word.run != kNoCoefficient.run) return;
      const auto& entry = kLongCoefficients.Find(window << kLongPrefixBits);
      word = entry.value;
      length = entry.length;
      if (at + word.run > 63) return;
    }
    at += word.run;
    bits.Drop(length + 1);
    sum += Dequantise<kIntra>(coding, at, word.level, SignAt(window, length), block);
  }
}

[[gnu::always_inline]] inline int ReadDcDifference(Mpeg2BitReader& bits, const CodeTable<10>& sizes) {
  bits.Refill();
  const auto [size, length] = sizes.Find(bits.Window());
  const uint64_t window = bits.Window() << length;
  bits.Drop(length + size);
  const int value = static_cast<int>(window >> 1 >> (63 - size));
  return value - (~SignAt(window, 0) & ((1 << size) - 1));
}

// Reads an intra block. Its coefficient 0 is 1024 lower than in the standard; the kernel compensates for this by adding
// 128 to each sample.
[[gnu::always_inline]] inline void Mpeg2DecodeIntraBlock(Mpeg2BitReader& bits, const Coding& coding, int precision,
                                                         const CodeTable<10>& dc_sizes, int* dc_pred, int16_t* block) {
  *dc_pred += ReadDcDifference(bits, dc_sizes);  // can't overflow, even over a whole picture
  const int dc = static_cast<int>(std::clamp<int64_t>(int64_t{*dc_pred} << (3 - precision), -2048, 2047));
  block[0] = static_cast<int16_t>(dc);
  ReadCoefficients<true>(bits, coding, 1, dc, block);
}

[[gnu::always_inline]] inline void Mpeg2DecodeNonIntraBlock(Mpeg2BitReader& bits, const Coding& coding,
                                                            int16_t* block) {
  bits.Refill();
  int at = 0, sum = 0;
  if (SignAt(bits.Window(), 0)) {  // as the first code of a block, run 0 with level 1 is a single bit
    sum = Dequantise<false>(coding, at++, 1, SignAt(bits.Window(), 1), block);
    bits.Drop(2);
  }
  ReadCoefficients<false>(bits, coding, at, sum, block);
}

}  // namespace

void Mpeg2DecodeIntraBlocks(const Mpeg2DecContext& context, Mpeg2BitReader& reader, Mpeg2Macroblock& mb) {
  const Coding coding = {context.intra_vlc_format ? kIntraCoefficients : kCoefficients, context.scan,
                         context.intra_matrix.data(), mb.quantiser_scale};
  Mpeg2BitReader bits = reader;  // a copy that the compiler can keep in registers
  for (int k = 0; k < 6; ++k) {
    Mpeg2DecodeIntraBlock(bits, coding, context.intra_dc_precision, k < 4 ? kLumaDcSizes : kChromaDcSizes,
                          &mb.dc_pred[std::max(k - 3, 0)], context.coef_buffer + 64 * k);
  }
  reader = bits;
  BlockPlaces all;
  const int count = ListBlocks(context.cur_planes, context.cur_stride, mb.x, mb.y, 0b111111, mb.dct_type, all);
  Mpeg2KernelTable.Mpeg2IdctPut(context.coef_buffer, all.data(), count);
}

void Mpeg2DecodeNonIntraBlocks(const Mpeg2DecContext& context, Mpeg2BitReader& reader, const Mpeg2Macroblock& mb) {
  const Coding coding = {kCoefficients, context.scan, context.non_intra_matrix.data(), mb.quantiser_scale};
  BlockPlaces coded;
  const int count = ListBlocks(context.cur_planes, context.cur_stride, mb.x, mb.y, mb.pattern, mb.dct_type, coded);
  Mpeg2BitReader bits = reader;  // a copy that the compiler can keep in registers
  for (int k = 0; k < count; ++k) Mpeg2DecodeNonIntraBlock(bits, coding, context.coef_buffer + 64 * k);
  reader = bits;
  Mpeg2KernelTable.Mpeg2IdctAdd(context.coef_buffer, coded.data(), count);
}

}  // namespace tessel
