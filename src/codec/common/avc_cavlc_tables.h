// The variable-length codes of H.264 9.2, converted to look-up tables at compile time.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>

namespace tessel::avc_cavlc {

struct Code {
  uint8_t length;  // 0 if there is no such code
  uint8_t bits;
};

struct Entry {
  uint8_t length = 0;  // 0 if these bits do not begin with a code
  uint8_t value = 0;
};

// A look-up table indexed by the number of leading zeros, up to kZeros, and the kNext bits after the first 1. That is
// enough to distinguish the codes of the standard, and the table is small enough to stay in the cache. The value of a
// code is its position in `codes`.
template <int kZeros, int kNext>
struct Table {
  std::array<Entry, (kZeros + 1) << kNext> entries = {};

  constexpr Table() = default;
  template <size_t kCount>
  constexpr explicit Table(const std::array<Code, kCount>& codes) {
    for (size_t index = 0; index < entries.size(); ++index) {
      const int zeros = static_cast<int>(index >> kNext);
      // 32 bits that begin with the bits of this index. They are all 0 if there are kZeros or more leading zeros.
      const uint32_t start =
          zeros == kZeros ? 0 : ((1u << kNext) | (index & ((1u << kNext) - 1))) << (31 - zeros - kNext);
      for (size_t value = 0; value < kCount; ++value) {
        const Code code = codes[value];
        if (code.length == 0 || start >> (32 - code.length) != code.bits) continue;
        entries[index] = {code.length, static_cast<uint8_t>(value)};
      }
    }
  }

  Entry Find(uint64_t window) const {
    const int zeros = std::countl_zero(window | uint64_t{1} << (63 - kZeros));
    const uint64_t next = window << zeros << 1 >> (64 - kNext);
    return entries[zeros == kZeros ? size_t{kZeros} << kNext : size_t(zeros) << kNext | next];
  }
};

// The codes for coeff_token (Table 9-5), indexed by 4 * TotalCoeff + TrailingOnes. The number in a table's name is the
// lowest nC for which it is used.
inline constexpr std::array<Code, 68> kCoeffToken0 = {
    {{1, 1},   {0, 0},   {0, 0},   {0, 0},   {6, 5},   {2, 1},   {0, 0},   {0, 0},   {8, 7},   {6, 4},
     {3, 1},   {0, 0},   {9, 7},   {8, 6},   {7, 5},   {5, 3},   {10, 7},  {9, 6},   {8, 5},   {6, 3},
     {11, 7},  {10, 6},  {9, 5},   {7, 4},   {13, 15}, {11, 6},  {10, 5},  {8, 4},   {13, 11}, {13, 14},
     {11, 5},  {9, 4},   {13, 8},  {13, 10}, {13, 13}, {10, 4},  {14, 15}, {14, 14}, {13, 9},  {11, 4},
     {14, 11}, {14, 10}, {14, 13}, {13, 12}, {15, 15}, {15, 14}, {14, 9},  {14, 12}, {15, 11}, {15, 10},
     {15, 13}, {14, 8},  {16, 15}, {15, 1},  {15, 9},  {15, 12}, {16, 11}, {16, 14}, {16, 13}, {15, 8},
     {16, 7},  {16, 10}, {16, 9},  {16, 12}, {16, 4},  {16, 6},  {16, 5},  {16, 8}}};
inline constexpr std::array<Code, 68> kCoeffToken2 = {
    {{2, 3},   {0, 0},   {0, 0},   {0, 0},   {6, 11},  {2, 2},   {0, 0},   {0, 0},   {6, 7},   {5, 7},
     {3, 3},   {0, 0},   {7, 7},   {6, 10},  {6, 9},   {4, 5},   {8, 7},   {6, 6},   {6, 5},   {4, 4},
     {8, 4},   {7, 6},   {7, 5},   {5, 6},   {9, 7},   {8, 6},   {8, 5},   {6, 8},   {11, 15}, {9, 6},
     {9, 5},   {6, 4},   {11, 11}, {11, 14}, {11, 13}, {7, 4},   {12, 15}, {11, 10}, {11, 9},  {9, 4},
     {12, 11}, {12, 14}, {12, 13}, {11, 12}, {12, 8},  {12, 10}, {12, 9},  {11, 8},  {13, 15}, {13, 14},
     {13, 13}, {12, 12}, {13, 11}, {13, 10}, {13, 9},  {13, 12}, {13, 7},  {14, 11}, {13, 6},  {13, 8},
     {14, 9},  {14, 8},  {14, 10}, {13, 1},  {14, 7},  {14, 6},  {14, 5},  {14, 4}}};
inline constexpr std::array<Code, 68> kCoeffToken4 = {
    {{4, 15}, {0, 0},  {0, 0},  {0, 0},  {6, 15},  {4, 14}, {0, 0},  {0, 0},  {6, 11}, {5, 15},  {4, 13},  {0, 0},
     {6, 8},  {5, 12}, {5, 14}, {4, 12}, {7, 15},  {5, 10}, {5, 11}, {4, 11}, {7, 11}, {5, 8},   {5, 9},   {4, 10},
     {7, 9},  {6, 14}, {6, 13}, {4, 9},  {7, 8},   {6, 10}, {6, 9},  {4, 8},  {8, 15}, {7, 14},  {7, 13},  {5, 13},
     {8, 11}, {8, 14}, {7, 10}, {6, 12}, {9, 15},  {8, 10}, {8, 13}, {7, 12}, {9, 11}, {9, 14},  {8, 9},   {8, 12},
     {9, 8},  {9, 10}, {9, 13}, {8, 8},  {10, 13}, {9, 7},  {9, 9},  {9, 12}, {10, 9}, {10, 12}, {10, 11}, {10, 10},
     {10, 5}, {10, 8}, {10, 7}, {10, 6}, {10, 1},  {10, 4}, {10, 3}, {10, 2}}};
inline constexpr std::array<Code, 20> kCoeffTokenChromaDc = {{{2, 1}, {0, 0}, {0, 0}, {0, 0}, {6, 7}, {1, 1}, {0, 0},
                                                              {0, 0}, {6, 4}, {6, 6}, {3, 1}, {0, 0}, {6, 3}, {7, 3},
                                                              {7, 2}, {6, 5}, {6, 2}, {8, 3}, {8, 2}, {7, 0}}};

// The codes for total_zeros (Tables 9-7 and 9-8), indexed by TotalCoeff - 1 and total_zeros.
inline constexpr std::array<std::array<Code, 16>, 15> kTotalZeros = {{
    {{{1, 1},
      {3, 3},
      {3, 2},
      {4, 3},
      {4, 2},
      {5, 3},
      {5, 2},
      {6, 3},
      {6, 2},
      {7, 3},
      {7, 2},
      {8, 3},
      {8, 2},
      {9, 3},
      {9, 2},
      {9, 1}}},
    {{{3, 7},
      {3, 6},
      {3, 5},
      {3, 4},
      {3, 3},
      {4, 5},
      {4, 4},
      {4, 3},
      {4, 2},
      {5, 3},
      {5, 2},
      {6, 3},
      {6, 2},
      {6, 1},
      {6, 0}}},
    {{{4, 5}, {3, 7}, {3, 6}, {3, 5}, {4, 4}, {4, 3}, {3, 4}, {3, 3}, {4, 2}, {5, 3}, {5, 2}, {6, 1}, {5, 1}, {6, 0}}},
    {{{5, 3}, {3, 7}, {4, 5}, {4, 4}, {3, 6}, {3, 5}, {3, 4}, {4, 3}, {3, 3}, {4, 2}, {5, 2}, {5, 1}, {5, 0}}},
    {{{4, 5}, {4, 4}, {4, 3}, {3, 7}, {3, 6}, {3, 5}, {3, 4}, {3, 3}, {4, 2}, {5, 1}, {4, 1}, {5, 0}}},
    {{{6, 1}, {5, 1}, {3, 7}, {3, 6}, {3, 5}, {3, 4}, {3, 3}, {3, 2}, {4, 1}, {3, 1}, {6, 0}}},
    {{{6, 1}, {5, 1}, {3, 5}, {3, 4}, {3, 3}, {2, 3}, {3, 2}, {4, 1}, {3, 1}, {6, 0}}},
    {{{6, 1}, {4, 1}, {5, 1}, {3, 3}, {2, 3}, {2, 2}, {3, 2}, {3, 1}, {6, 0}}},
    {{{6, 1}, {6, 0}, {4, 1}, {2, 3}, {2, 2}, {3, 1}, {2, 1}, {5, 1}}},
    {{{5, 1}, {5, 0}, {3, 1}, {2, 3}, {2, 2}, {2, 1}, {4, 1}}},
    {{{4, 0}, {4, 1}, {3, 1}, {3, 2}, {1, 1}, {3, 3}}},
    {{{4, 0}, {4, 1}, {2, 1}, {1, 1}, {3, 1}}},
    {{{3, 0}, {3, 1}, {1, 1}, {2, 1}}},
    {{{2, 0}, {2, 1}, {1, 1}}},
    {{{1, 0}, {1, 1}}},
}};
// The codes for total_zeros in chroma DC blocks (Table 9-9 (a)), indexed by TotalCoeff - 1 and total_zeros.
inline constexpr std::array<std::array<Code, 4>, 3> kTotalZerosChromaDc = {
    {{{{1, 1}, {2, 1}, {3, 1}, {3, 0}}}, {{{1, 1}, {2, 1}, {2, 0}}}, {{{1, 1}, {1, 0}}}}};

// The codes for run_before (Table 9-10), indexed by zerosLeft - 1 and run_before. The last row is for all values of
// zerosLeft above 6.
inline constexpr std::array<std::array<Code, 15>, 7> kRunBefore = {{
    {{{1, 1}, {1, 0}}},
    {{{1, 1}, {2, 1}, {2, 0}}},
    {{{2, 3}, {2, 2}, {2, 1}, {2, 0}}},
    {{{2, 3}, {2, 2}, {2, 1}, {3, 1}, {3, 0}}},
    {{{2, 3}, {2, 2}, {3, 3}, {3, 2}, {3, 1}, {3, 0}}},
    {{{2, 3}, {3, 0}, {3, 1}, {3, 3}, {3, 2}, {3, 5}, {3, 4}}},
    {{{3, 7},
      {3, 6},
      {3, 5},
      {3, 4},
      {3, 3},
      {3, 2},
      {3, 1},
      {4, 1},
      {5, 1},
      {6, 1},
      {7, 1},
      {8, 1},
      {9, 1},
      {10, 1},
      {11, 1}}},
}};

template <class TableType, size_t kTables, size_t kCount>
constexpr std::array<TableType, kTables> MakeTables(const std::array<std::array<Code, kCount>, kTables>& codes) {
  std::array<TableType, kTables> tables;
  for (size_t i = 0; i < kTables; ++i) tables[i] = TableType(codes[i]);
  return tables;
}

}  // namespace tessel::avc_cavlc
