// The tables of the macroblock layer: block patterns, the codes of coefficients, scans and scales.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string_view>

namespace tessel {

// The block patterns of intra and inter macroblocks, by code number.
inline constexpr uint8_t cbpCodeTable[64][2] = {
    {63, 0},  {15, 15}, {31, 63}, {47, 31}, {0, 16},  {14, 32}, {13, 47}, {11, 13}, {7, 14},  {5, 11},  {10, 12},
    {8, 5},   {12, 10}, {61, 7},  {4, 48},  {55, 3},  {1, 2},   {2, 8},   {59, 4},  {3, 1},   {62, 61}, {9, 55},
    {6, 59},  {29, 62}, {45, 29}, {51, 27}, {23, 23}, {39, 19}, {27, 30}, {46, 28}, {53, 9},  {30, 6},  {43, 60},
    {37, 21}, {60, 44}, {16, 26}, {21, 51}, {28, 35}, {19, 18}, {35, 20}, {42, 24}, {26, 53}, {44, 17}, {32, 37},
    {58, 39}, {24, 45}, {20, 58}, {17, 43}, {18, 42}, {48, 46}, {22, 36}, {33, 33}, {25, 34}, {49, 40}, {40, 52},
    {36, 49}, {34, 50}, {50, 56}, {52, 25}, {54, 22}, {41, 54}, {56, 57}, {38, 41}, {57, 38}};
// The block patterns without chroma. They are also used for the four 4x4 blocks of an 8x8 block.
inline constexpr uint8_t cbpCodeTableNoChroma[16][2] = {{15, 0}, {0, 1},  {7, 2},   {11, 4},  {13, 8}, {14, 3},
                                                        {3, 5},  {5, 10}, {10, 12}, {12, 15}, {1, 7},  {2, 11},
                                                        {4, 13}, {8, 14}, {6, 6},   {9, 9}};

// A table of codes for pairs of level and run. Each block starts with the first table of a set. After a level above the
// table's threshold, the next table whose threshold is high enough is used.
struct SvacVlcTable {
  static constexpr uint32_t kEscape = 59;  // from this code on, a code has only run and sign, and the magnitude follows

  struct Entry {
    uint8_t magnitude = 0;  // 0 at the end of the block
    bool negative = false;
    uint8_t runStep = 0;  // run + 1
  };

  // Creates a table. `pairs` contains "level:run" in the order of the code numbers. Each pair has two numbers, of which
  // the second is for the negative level.
  consteval SvacVlcTable(int k, uint32_t largest_level, uint32_t end_of_block, std::string_view pairs)
      : order(k), threshold(largest_level) {
    const auto number = [&pairs] {
      uint8_t value = 0;
      for (; !pairs.empty() && pairs[0] >= '0' && pairs[0] <= '9'; pairs.remove_prefix(1)) {
        value = 10 * value + (pairs[0] - '0');
      }
      if (!pairs.empty()) pairs.remove_prefix(1);
      return value;
    };
    std::ranges::fill(refLevel, 1);
    for (uint32_t code = 0; !pairs.empty();) {
      if (code == end_of_block) ++code;
      const uint8_t level = number(), run_step = number() + 1;
      entries[code++] = {level, false, run_step};
      entries[code++] = {level, true, run_step};
      refLevel[run_step] = std::max<uint8_t>(refLevel[run_step], level + 1);
    }
  }

  int order;  // order of the Exp-Golomb code for the numbers
  uint32_t threshold;
  Entry entries[kEscape] = {};
  uint8_t refLevel[65] = {};  // by run step; the lowest level that needs an escape
};

inline constexpr SvacVlcTable vlcIntraTables[] = {
    {2, 0, 58,
     "1:0 1:1 1:2 1:3 1:4 1:5 1:6 1:7 1:8 1:9 1:10 2:0 1:11 1:12 1:13 "
     "1:14 2:1 1:15 1:16 3:0 1:17 1:18 2:2 1:19 1:20 2:3 1:21 2:4 1:22"},
    {2, 1, 8,
     "1:0 1:1 2:0 1:2 1:3 1:4 1:5 3:0 2:1 1:6 1:7 1:8 2:2 4:0 1:9 "
     "1:10 2:3 3:1 1:11 2:4 5:0 1:12 2:5 1:13 2:6 2:7 3:2 6:0 1:14"},
    {2, 2, 8,
     "1:0 2:0 1:1 3:0 1:2 2:1 4:0 1:3 5:0 1:4 3:1 2:2 1:5 6:0 2:3 "
     "1:6 4:1 7:0 3:2 2:4 1:7 2:5 8:0 1:8 5:1 3:3 2:6 9:0 1:9"},
    {2, 4, 8,
     "1:0 2:0 3:0 1:1 4:0 5:0 2:1 1:2 6:0 3:1 7:0 1:3 8:0 2:2 4:1 "
     "1:4 9:0 5:1 2:3 10:0 3:2 1:5 11:0 6:1 1:6 2:4 3:3 12:0 4:2"},
    {2, 7, 6,
     "1:0 2:0 3:0 4:0 5:0 6:0 1:1 7:0 8:0 2:1 9:0 10:0 1:2 3:1 11:0 "
     "4:1 12:0 13:0 5:1 1:3 2:2 14:0 6:1 15:0 16:0 3:2 1:4 7:1 17:0"},
    {2, 10, 0,
     "1:0 2:0 3:0 4:0 5:0 6:0 7:0 8:0 9:0 10:0 1:1 11:0 12:0 13:0 2:1 "
     "14:0 15:0 3:1 16:0 1:2 17:0 4:1 18:0 5:1 19:0 20:0 6:1 21:0 2:2"},
    {2, UINT32_MAX, 0,
     "1:0 2:0 3:0 4:0 5:0 6:0 7:0 8:0 9:0 10:0 11:0 12:0 13:0 14:0 15:0 "
     "16:0 1:1 17:0 18:0 19:0 20:0 21:0 2:1 22:0 23:0 24:0 25:0 3:1 26:0"},
};

inline constexpr SvacVlcTable vlcInterTables[] = {
    {3, 0, 58,
     "1:0 1:1 1:2 1:3 1:4 1:5 1:6 1:7 1:8 1:9 1:10 1:11 1:12 2:0 1:13 "
     "1:14 1:15 1:16 1:17 1:18 3:0 1:19 1:20 2:1 1:21 1:22 1:23 1:24 1:25"},
    {2, 1, 2,
     "1:0 1:1 1:2 1:3 1:4 1:5 2:0 1:6 1:7 1:8 1:9 2:1 1:10 1:11 3:0 "
     "1:12 1:13 2:2 1:14 2:3 1:15 2:4 1:16 4:0 2:5 1:17 1:18 2:6 3:1"},
    {2, 2, 2,
     "1:0 1:1 2:0 1:2 1:3 3:0 2:1 1:4 1:5 1:6 2:2 4:0 1:7 3:1 2:3 "
     "1:8 1:9 5:0 2:4 1:10 2:5 1:11 3:2 6:0 4:1 1:12 2:6 3:3 1:13"},
    {2, 3, 2,
     "1:0 2:0 1:1 3:0 1:2 2:1 4:0 1:3 5:0 1:4 3:1 2:2 1:5 6:0 2:3 "
     "1:6 4:1 7:0 3:2 1:7 2:4 8:0 1:8 3:3 2:5 5:1 1:9 9:0 4:2"},
    {2, 6, 2,
     "1:0 2:0 3:0 1:1 4:0 5:0 2:1 1:2 6:0 3:1 7:0 1:3 8:0 2:2 4:1 "
     "1:4 9:0 5:1 2:3 1:5 10:0 3:2 11:0 1:6 6:1 3:3 2:4 12:0 4:2"},
    {2, 9, 0,
     "1:0 2:0 3:0 4:0 5:0 1:1 6:0 7:0 8:0 2:1 9:0 1:2 10:0 3:1 11:0 "
     "4:1 12:0 1:3 2:2 13:0 5:1 14:0 6:1 1:4 15:0 3:2 16:0 2:3 7:1"},
    {2, UINT32_MAX, 0,
     "1:0 2:0 3:0 4:0 5:0 6:0 7:0 1:1 8:0 9:0 10:0 11:0 12:0 2:1 13:0 "
     "1:2 14:0 15:0 3:1 16:0 17:0 18:0 4:1 19:0 20:0 2:2 1:3 5:1 21:0"},
};

inline constexpr SvacVlcTable vlcChromaTables[] = {
    {2, 0, 58,
     "1:0 1:1 1:2 1:3 1:4 1:5 1:6 2:0 1:7 1:8 1:9 1:10 1:11 1:12 1:13 "
     "1:14 3:0 1:15 1:16 1:17 1:18 1:19 1:20 1:21 2:1 1:22 1:23 1:24 4:0"},
    {0, 1, 0,
     "1:0 1:1 2:0 1:2 1:3 1:4 1:5 3:0 1:6 1:7 2:1 1:8 1:9 1:10 4:0 "
     "1:11 1:12 1:13 2:2 1:14 2:3 5:0 3:1 1:15 1:16 1:17 2:4 1:18 1:19"},
    {1, 2, 2,
     "1:0 2:0 1:1 3:0 1:2 4:0 2:1 1:3 5:0 1:4 3:1 2:2 1:5 6:0 1:6 "
     "2:3 7:0 1:7 4:1 1:8 3:2 2:4 2:5 8:0 1:9 1:10 9:0 5:1 3:3"},
    {1, 4, 0,
     "1:0 2:0 3:0 4:0 1:1 5:0 2:1 6:0 1:2 7:0 3:1 8:0 1:3 2:2 9:0 "
     "4:1 1:4 10:0 3:2 5:1 2:3 11:0 1:5 12:0 1:6 6:1 13:0 2:4 1:7"},
    {0, UINT32_MAX, 0,
     "1:0 2:0 3:0 4:0 5:0 6:0 7:0 8:0 1:1 9:0 10:0 11:0 2:1 12:0 13:0 "
     "3:1 14:0 1:2 15:0 4:1 16:0 17:0 5:1 1:3 2:2 18:0 6:1 19:0 1:4"},
};

// The scan for 8x8 blocks of fields. All other scans are those of H.264.
inline constexpr std::array<uint8_t, 64> kSvacFieldScan8x8 = {
    0,  8,  16, 1,  24, 32, 9,  17, 40, 48, 25, 2,  10, 56, 33, 18, 3,  41, 49, 26, 11, 19,
    4,  57, 34, 12, 42, 27, 20, 50, 35, 28, 5,  13, 58, 43, 36, 21, 6,  29, 51, 44, 14, 22,
    37, 59, 52, 30, 45, 60, 38, 53, 46, 61, 54, 7,  62, 15, 23, 31, 39, 47, 55, 63};

// The scaling factors, by QP % 7 and then by 4 * (row % 4) + column % 4.
inline constexpr uint8_t dequant4x4[7][16] = {
    {16, 16, 16, 16, 16, 17, 16, 17, 16, 16, 16, 16, 16, 17, 16, 17},
    {18, 18, 18, 18, 18, 19, 18, 19, 18, 18, 18, 18, 18, 19, 18, 19},
    {20, 21, 20, 21, 21, 22, 21, 22, 20, 21, 20, 21, 21, 22, 21, 22},
    {22, 23, 22, 23, 23, 24, 23, 24, 22, 23, 22, 23, 23, 24, 23, 24},
    {26, 27, 26, 27, 27, 28, 27, 28, 26, 27, 26, 27, 27, 28, 27, 28},
    {28, 29, 28, 29, 29, 30, 29, 30, 28, 29, 28, 29, 29, 30, 29, 30},
    {30, 31, 30, 31, 31, 33, 31, 33, 30, 31, 30, 31, 31, 33, 31, 33},
};
inline constexpr uint8_t dequant8x8[7][16] = {
    {32, 30, 33, 30, 30, 28, 31, 28, 33, 31, 35, 31, 30, 28, 31, 28},
    {36, 33, 37, 33, 33, 31, 35, 31, 37, 35, 39, 35, 33, 31, 35, 31},
    {40, 37, 42, 37, 37, 35, 39, 35, 42, 39, 44, 39, 37, 35, 39, 35},
    {44, 41, 46, 41, 41, 39, 43, 39, 46, 43, 48, 43, 41, 39, 43, 39},
    {52, 49, 54, 49, 49, 46, 51, 46, 54, 51, 57, 51, 49, 46, 51, 46},
    {56, 52, 58, 52, 52, 49, 55, 49, 58, 55, 61, 55, 52, 49, 55, 49},
    {60, 56, 63, 56, 56, 53, 59, 53, 63, 59, 66, 59, 56, 53, 59, 53},
};

}  // namespace tessel
