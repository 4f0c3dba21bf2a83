#include "codec/avc/writer/levels.h"

#include <cstdlib>

#include "codec/common/avc_cavlc_tables.h"

namespace tessel::test::avc {
namespace {

// Returns the positions of the non-zero levels, starting with the last one.
std::vector<int> Significant(std::span<const int> levels) {
  std::vector<int> positions;
  for (int i = static_cast<int>(levels.size()) - 1; i >= 0; --i) {
    if (levels[i] != 0) positions.push_back(i);
  }
  return positions;
}

void WriteLevelCode(int code, int suffix_length, BitWriter& bits) {
  const auto write = [&bits](int prefix, int suffix, int size) {
    bits.Bits(1, prefix + 1);
    bits.Bits(suffix, size);
  };
  const int escape = suffix_length == 0 ? 30 : 15 << suffix_length;
  if (suffix_length == 0 && code >= 14 && code < escape) return write(14, code - 14, 4);
  if (code < escape) return write(code >> suffix_length, code, suffix_length);
  const int size = std::bit_width(static_cast<unsigned>(code - escape + 4096)) - 1;
  write(size + 3, code - escape + 4096, size);
}

}  // namespace

void WriteCavlcBlock(std::span<const int> levels, int nc, BitWriter& bits) {
  using namespace avc_cavlc;
  const auto write = [&bits](Code code) { bits.Bits(code.bits, code.length); };
  const std::vector<int> at = Significant(levels);
  const int total = static_cast<int>(at.size());
  int ones = 0;
  while (ones < std::min(total, 3) && std::abs(levels[at[ones]]) == 1) ++ones;
  const int token = 4 * total + ones;
  if (nc >= 8) {
    bits.Bits(total == 0 ? 3 : token - 4, 6);
  } else {
    write(nc < 0 ? kCoeffTokenChromaDc[token] : (nc < 2 ? kCoeffToken0 : nc < 4 ? kCoeffToken2 : kCoeffToken4)[token]);
  }
  if (total == 0) return;

  for (int i = 0; i < ones; ++i) bits.Flag(levels[at[i]] < 0);
  for (int i = ones, suffix_length = total > 10 && ones < 3; i < total; ++i) {
    const int magnitude = std::abs(levels[at[i]]);
    WriteLevelCode(2 * (magnitude - 1) + (levels[at[i]] < 0) - (i == ones && ones < 3 ? 2 : 0), suffix_length, bits);
    suffix_length = std::max(suffix_length, 1);
    if (magnitude > 3 << (suffix_length - 1) && suffix_length < 6) ++suffix_length;
  }
  int zeros = at[0] + 1 - total;
  if (at.size() < levels.size()) write(nc < 0 ? kTotalZerosChromaDc[total - 1][zeros] : kTotalZeros[total - 1][zeros]);
  for (int i = 0; i + 1 < total && zeros > 0; ++i) {
    const int run = at[i] - at[i + 1] - 1;
    write(kRunBefore[std::min(zeros, 7) - 1][run]);
    zeros -= run;
  }
}

CabacWriter::CabacWriter(const Slice& slice) : field_(slice.structure != kFrame) {
  for (int i = 0; const auto& [m, n] : avc_cabac::kContextInit[slice.type == kI ? 0 : 1 + slice.cabac_init_idc]) {
    const int state = std::clamp(((m * slice.qp) >> 4) + n, 1, 126);
    states_[i++] = static_cast<uint8_t>(state <= 63 ? 2 * (63 - state) : 2 * (state - 64) + 1);
  }
}

void CabacWriter::PutSuffix(int value, int k) {
  for (; value >= 1 << k; value -= 1 << k++) Bypass(true);
  Bypass(false);
  while (k-- > 0) Bypass(value >> k & 1);
}

void CabacWriter::PutBlock(std::span<const int> levels, int category) {
  // These context offsets are from Tables 9-34 and 9-40.
  constexpr int kMapOffsets[] = {0, 15, 29, 44, 47}, kLevelOffsets[] = {0, 10, 20, 30, 39};
  const bool large = category == 5;
  const int significant = large ? (field_ ? 436 : 402) : (field_ ? 277 : 105) + kMapOffsets[category];
  const int last = large ? (field_ ? 451 : 417) : (field_ ? 338 : 166) + kMapOffsets[category];
  const int level = large ? 426 : 227 + kLevelOffsets[category];

  const std::vector<int> at = Significant(levels);
  for (int i = 0; i <= at[0] && i + 1 < std::ssize(levels); ++i) {
    if (!Put(significant + (large ? avc_cabac::kSignificant8x8[field_][i] : i), levels[i] != 0)) continue;
    Put(last + (large ? avc_cabac::kLast8x8[i] : i), i == at[0]);
  }
  int ones = 0, larger = 0;
  for (const int position : at) {
    const int value = std::abs(levels[position]) - 1;
    for (int bin = 0; bin <= std::min(value, 13); ++bin) {
      Put(level + (bin > 0 ? 5 + std::min(4, larger) : larger > 0 ? 0 : std::min(4, 1 + ones)), bin < value);
    }
    if (value >= 14) PutSuffix(value - 14, 0);
    Bypass(levels[position] < 0);
    ++(value == 0 ? ones : larger);
  }
}

}  // namespace tessel::test::avc
