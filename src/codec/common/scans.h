// The orders in which the coefficients of a block are coded. A scan lists the place of each coefficient in a block that
// is stored row by row.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace tessel {

inline constexpr std::array<uint8_t, 64> kZigzag = {0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,
                                                    12, 19, 26, 33, 40, 48, 41, 34, 27, 20, 13, 6,  7,  14, 21, 28,
                                                    35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51,
                                                    58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

// The alternate scan of MPEG-2, for interlaced pictures. MPEG-4 calls it the alternate vertical scan.
inline constexpr std::array<uint8_t, 64> kAlternateScan = {
    0,  8,  16, 24, 1,  9,  2,  10, 17, 25, 32, 40, 48, 56, 57, 49, 41, 33, 26, 18, 3,  11,
    4,  12, 19, 27, 34, 42, 50, 58, 35, 43, 51, 59, 20, 28, 5,  13, 6,  14, 21, 29, 36, 44,
    52, 60, 37, 45, 53, 61, 22, 30, 7,  15, 23, 31, 38, 46, 54, 62, 39, 47, 55, 63};

// The scans of 4x4 blocks in H.264, for frames and for fields (8.5.6).
inline constexpr std::array<uint8_t, 16> kZigzag4x4 = {0, 1, 4, 8, 5, 2, 3, 6, 9, 12, 13, 10, 7, 11, 14, 15};
inline constexpr std::array<uint8_t, 16> kField4x4 = {0, 4, 1, 8, 12, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15};

// The places of H.264's four chroma DC levels. Each is the first place of a 4x4 block.
inline constexpr uint8_t kChromaDcScan[4] = {0, 16, 32, 48};

// Converts a scan for use with blocks that are stored column by column.
template <size_t kCount>
constexpr std::array<uint8_t, kCount> ByColumns(const std::array<uint8_t, kCount>& by_rows) {
  constexpr int kSide = kCount == 16 ? 4 : 8;
  std::array<uint8_t, kCount> scan = {};
  for (size_t i = 0; i < kCount; ++i) scan[i] = static_cast<uint8_t>(by_rows[i] % kSide * kSide + by_rows[i] / kSide);
  return scan;
}

// Splits the scan of an 8x8 block into the four parts that CAVLC codes separately (H.264 7.3.5.3). Scan position i
// belongs to part i % 4.
constexpr std::array<std::array<uint8_t, 16>, 4> InParts(const std::array<uint8_t, 64>& scan) {
  std::array<std::array<uint8_t, 16>, 4> parts = {};
  for (int i = 0; i < 64; ++i) parts[i % 4][i / 4] = scan[i];
  return parts;
}

}  // namespace tessel
