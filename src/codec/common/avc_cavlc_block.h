// Reads one block of levels that are coded with CAVLC (H.264 9.2).
#pragma once

#include <algorithm>

#include "codec/common/avc_cavlc_tables.h"
#include "codec/common/slice_reader.h"

namespace tessel::avc_cavlc {

inline constexpr Table<15, 3> kCoeffTokenTable[3] = {Table<15, 3>(kCoeffToken0), Table<15, 3>(kCoeffToken2),
                                                     Table<15, 3>(kCoeffToken4)};
inline constexpr Table<7, 2> kCoeffTokenChromaDcTable(kCoeffTokenChromaDc);
inline constexpr auto kTotalZerosTable = MakeTables<Table<9, 2>>(kTotalZeros);
inline constexpr auto kTotalZerosChromaDcTable = MakeTables<Table<3, 1>>(kTotalZerosChromaDc);
inline constexpr auto kRunBeforeTable = MakeTables<Table<11, 2>>(kRunBefore);

inline constexpr int kChromaDcLevels = 4;
inline constexpr int kMaxLevelPrefix = 24;  // more than any 16-bit level needs
inline constexpr int kMaxSuffixLength = 6;
inline constexpr int kDamaged = -1;

// How many zeros a level_prefix may have. With kUpTo15, a sixteenth zero is treated as the 1 that ends the prefix.
enum class Prefixes { kAny, kUpTo15 };

// Looks up the coeff_token at the top of `window`. The value of the entry is 4 * TotalCoeff + TrailingOnes. `context`
// is nC.
template <int kMax>
Entry FindCoeffToken(int context, uint64_t window) {
  if constexpr (kMax == kChromaDcLevels) return kCoeffTokenChromaDcTable.Find(window);
  if (context < 8) return kCoeffTokenTable[(context >= 2) + (context >= 4)].Find(window);
  constexpr uint8_t kLength = 6, kNoCoefficient = 3;
  const int code = static_cast<int>(window >> (64 - kLength));  // TotalCoeff - 1 and TrailingOnes
  if (code == kNoCoefficient) return {kLength, 0};
  if ((code & 3) > (code >> 2) + 1) return {};
  return {kLength, static_cast<uint8_t>(code + 4)};
}

// Reads the levels after the trailing ones (clause 9.2.2).
template <Prefixes kPrefixes>
[[gnu::always_inline]] inline bool ReadLevels(SliceReader& bits, int ones, int total, int16_t* level) {
  int suffix_length = total > 10 && ones < 3;
  int least = ones < 3 ? 2 : 1;  // the level after fewer than three trailing ones is above 1 or below -1
  for (int i = ones; i < total; ++i, least = 1) {
    bits.Refill();
    uint64_t window = bits.Window();
    int prefix = std::countl_zero(window | 1);
    int size = suffix_length;
    int code = prefix << suffix_length;
    if (prefix >= 14) [[unlikely]] {
      if (kPrefixes == Prefixes::kUpTo15 && prefix > 15) {
        prefix = 15;
        window |= uint64_t{1} << (63 - 15);
      }
      if (prefix > kMaxLevelPrefix) return false;
      if (prefix == 14 && suffix_length == 0) size = 4;
      if (prefix >= 15) {
        size = prefix - 3;
        code = (15 << std::max(suffix_length, 1)) + (1 << size) - 4096;
      }
    }
    const int length = prefix + 1 + size;
    code += static_cast<int>(window >> (64 - length)) - (1 << size);  // subtracts the 1 that ends the prefix
    bits.Drop(length);
    const int magnitude = (code >> 1) + least, sign = -(code & 1);
    level[i] = static_cast<int16_t>((magnitude ^ sign) - sign);
    suffix_length += suffix_length == 0;
    suffix_length += (magnitude > 3 << (suffix_length - 1)) & (suffix_length < kMaxSuffixLength);
  }
  return true;
}

// Reads the runs of zeros and stores the levels in their places, starting with the last one (clauses 9.2.3, 9.2.4). All
// codes together fit in one window, so a single refill is enough.
template <int kMax>
[[gnu::always_inline]] inline bool PlaceLevels(SliceReader& bits, int total, const int16_t* level, const uint8_t* scan,
                                               int16_t* levels) {
  int zeros = 0;
  bits.Refill();
  if (total < kMax) {
    const Entry entry = kMax == kChromaDcLevels ? kTotalZerosChromaDcTable[total - 1].Find(bits.Window())
                                                : kTotalZerosTable[total - 1].Find(bits.Window());
    if (entry.length == 0 || entry.value + total > kMax) return false;
    bits.Drop(entry.length);
    zeros = entry.value;
  }
  const uint8_t* at = scan + total - 1 + zeros;
  levels[*at] = level[0];
  int i = 1;
  for (; i < total && zeros > 0; ++i) {
    const Entry run = kRunBeforeTable[std::min<size_t>(zeros, kRunBeforeTable.size()) - 1].Find(bits.Window());
    if (run.length == 0 || run.value > zeros) return false;
    bits.Drop(run.length);
    zeros -= run.value;
    at -= 1 + run.value;
    levels[*at] = level[i];
  }
  for (; i < total; ++i) levels[*--at] = level[i];
  return true;
}

// Reads a block of up to kMax levels and stores those that are not zero. Returns their number, or kDamaged.
template <int kMax, Prefixes kPrefixes = Prefixes::kAny>
[[gnu::noinline]] int ReadBlock(SliceReader& reader, int context, const uint8_t* scan, int16_t* levels) {
  SliceReader bits = reader;  // a copy that can stay in registers
  bits.Refill();
  const Entry token = FindCoeffToken<kMax>(context, bits.Window());
  const int total = token.value >> 2, ones = token.value & 3;
  if (token.length == 0 || total > kMax) return kDamaged;
  bits.Drop(token.length);
  if (total != 0) {
    int16_t level[16];
    for (int i = 0; i < 3; ++i) level[i] = static_cast<int16_t>(static_cast<int64_t>(bits.Window() << i) >> 63 | 1);
    bits.Drop(ones);
    if (!ReadLevels<kPrefixes>(bits, ones, total, level) || !PlaceLevels<kMax>(bits, total, level, scan, levels))
      return kDamaged;
  }
  reader = bits;
  return total;
}

}  // namespace tessel::avc_cavlc
