// H.264's tables for quantisation, deblocking and coded_block_pattern, and its flags for available neighbours. Legacy
// H.264 and SVAC use some of them.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

namespace tessel {

inline constexpr int kAvcQpCount = 52;

// A table indexed by QP plus an offset of -12 to 12. Its first and last entries are repeated, so that no caller has to
// clamp the index.
template <typename T>
class AvcQpTable {
 public:
  static constexpr int kMaxOffset = 12;

  consteval AvcQpTable(const T (&by_qp)[kAvcQpCount]) {
    for (int i = 0; auto& entry : entries_) entry = by_qp[std::clamp(i++ - kMaxOffset, 0, kAvcQpCount - 1)];
  }
  // Always inlined, because the linker keeps only one copy of a function, and that could be one compiled for AVX2.
  [[gnu::always_inline]] constexpr const T& operator[](int index) const { return entries_[index + kMaxOffset]; }

 private:
  T entries_[kAvcQpCount + 2 * kMaxOffset] = {};
};

// The QP of chroma (QPC), indexed by qPI (Table 8-15).
inline constexpr AvcQpTable<uint8_t> AvcChromaQpTable = {{
    0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25,
    26, 27, 28, 29, 29, 30, 31, 32, 32, 33, 34, 34, 35, 35, 36, 36, 37, 37, 37, 38, 38, 38, 39, 39, 39, 39,
}};

// The threshold alpha, indexed by indexA (Table 8-16).
inline constexpr AvcQpTable<uint8_t> AvcAlphaTable = {
    {0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  4,   4,   5,   6,   7,   8,   9,   10,  12,  13,
     15, 17, 20, 22, 25, 28, 32, 36, 40, 45, 50, 56, 63, 71, 80, 90, 101, 113, 127, 144, 162, 182, 203, 226, 255, 255}};
// The threshold beta, indexed by indexB (Table 8-16).
inline constexpr AvcQpTable<uint8_t> AvcBetaTable = {
    {0, 0, 0, 0, 0, 0, 0, 0, 0,  0,  0,  0,  0,  0,  0,  0,  2,  2,  2,  3,  3,  3,  3,  4,  4,  4,
     6, 6, 7, 7, 8, 8, 9, 9, 10, 10, 11, 11, 12, 12, 13, 13, 14, 14, 15, 15, 16, 16, 17, 17, 18, 18}};
using Tc0Row = std::array<uint8_t, 4>;
// The threshold tC0, indexed by indexA and bS (Table 8-17).
inline constexpr AvcQpTable<Tc0Row> AvcTc0Table = {
    {{0, 0, 0, 0},    {0, 0, 0, 0},    {0, 0, 0, 0},   {0, 0, 0, 0},  {0, 0, 0, 0},   {0, 0, 0, 0},   {0, 0, 0, 0},
     {0, 0, 0, 0},    {0, 0, 0, 0},    {0, 0, 0, 0},   {0, 0, 0, 0},  {0, 0, 0, 0},   {0, 0, 0, 0},   {0, 0, 0, 0},
     {0, 0, 0, 0},    {0, 0, 0, 0},    {0, 0, 0, 0},   {0, 0, 0, 1},  {0, 0, 0, 1},   {0, 0, 0, 1},   {0, 0, 0, 1},
     {0, 0, 1, 1},    {0, 0, 1, 1},    {0, 1, 1, 1},   {0, 1, 1, 1},  {0, 1, 1, 1},   {0, 1, 1, 1},   {0, 1, 1, 2},
     {0, 1, 1, 2},    {0, 1, 1, 2},    {0, 1, 1, 2},   {0, 1, 2, 3},  {0, 1, 2, 3},   {0, 2, 2, 3},   {0, 2, 2, 4},
     {0, 2, 3, 4},    {0, 2, 3, 4},    {0, 3, 3, 5},   {0, 3, 4, 6},  {0, 3, 4, 6},   {0, 4, 5, 7},   {0, 4, 5, 8},
     {0, 4, 6, 9},    {0, 5, 7, 10},   {0, 6, 8, 11},  {0, 6, 8, 13}, {0, 7, 10, 14}, {0, 8, 11, 16}, {0, 9, 12, 18},
     {0, 10, 13, 20}, {0, 11, 15, 23}, {0, 13, 17, 25}}};

// normAdjust4x4 and normAdjust8x8 (clause 8.5.9), indexed by QP % 6 and by the class of the position in the block.
inline constexpr int kNorm4x4[6][3] = {{10, 16, 13}, {11, 18, 14}, {13, 20, 16},
                                       {14, 23, 18}, {16, 25, 20}, {18, 29, 23}};
inline constexpr int kNorm8x8[6][6] = {{20, 18, 32, 19, 25, 24}, {22, 19, 35, 21, 28, 26}, {26, 23, 42, 24, 33, 31},
                                       {28, 25, 45, 26, 35, 33}, {32, 28, 51, 30, 40, 38}, {36, 32, 58, 34, 46, 43}};

// The class of a position, indexed by row % 2 and column % 2 in 4x4 blocks, and by row % 4 and column % 4 in 8x8
// blocks.
inline constexpr int kClass4x4[2][2] = {{0, 2}, {2, 1}};
inline constexpr int kClass8x8[4][4] = {{0, 3, 4, 3}, {3, 1, 5, 1}, {4, 5, 2, 5}, {3, 1, 5, 1}};

// Which neighbours of a macroblock, or of a block inside it, are available.
enum AvcAvail : uint32_t { AVC_LEFT = 1, AVC_TOP = 2, AVC_TOP_RIGHT = 4, AVC_TOP_LEFT = 8 };

// coded_block_pattern, indexed by codeNum (Table 9-4, ChromaArrayType 1). The first value of each pair is for Intra_4x4
// and Intra_8x8, the second one for Inter.
inline constexpr uint8_t kCodedBlockPattern[48][2] = {
    {47, 0},  {31, 16}, {15, 1},  {0, 2},   {23, 4},  {27, 8},  {29, 32}, {30, 3},  {7, 5},   {11, 10},
    {13, 12}, {14, 15}, {39, 47}, {43, 7},  {45, 11}, {46, 13}, {16, 14}, {3, 6},   {5, 9},   {10, 31},
    {12, 35}, {19, 37}, {21, 42}, {26, 44}, {28, 33}, {35, 34}, {37, 36}, {42, 40}, {44, 39}, {1, 43},
    {2, 45},  {4, 46},  {8, 17},  {17, 18}, {18, 20}, {20, 24}, {24, 19}, {6, 21},  {9, 26},  {22, 28},
    {25, 23}, {32, 27}, {33, 29}, {34, 30}, {36, 22}, {40, 25}, {38, 38}, {41, 41}};

}  // namespace tessel
