// The order in which blocks, levels and scaling lists are coded.
#pragma once

#include <cstdint>

#include "codec/common/scans.h"

namespace tessel {

// The 4x4 blocks of a macroblock by luma4x4BlkIdx, as 4 * row + column (clause 6.4.3).
inline constexpr uint8_t kAvcBlockOrder[16] = {0, 1, 4, 5, 2, 3, 6, 7, 8, 9, 12, 13, 10, 11, 14, 15};

// Each of the four chroma DC levels goes to the first place of its block.
inline constexpr uint8_t kAvcChromaDcScan[4] = {0, 16, 32, 48};

// Where the value of a scan position lies in a block that is stored column by column.
struct AvcScan {
  uint8_t scan4x4[16];
  uint8_t scan8x8[64];
};

namespace avc_scan {

// As clause 8.5.7 gives it: raster places by scan position.
inline constexpr uint8_t kField8x8[64] = {0,  8,  16, 1,  9,  24, 32, 17, 2,  25, 40, 48, 56, 33, 10, 3,
                                          18, 41, 49, 57, 26, 11, 4,  19, 34, 42, 50, 58, 27, 12, 5,  20,
                                          35, 43, 51, 59, 28, 13, 6,  21, 36, 44, 52, 60, 29, 14, 22, 37,
                                          45, 53, 61, 30, 7,  15, 38, 46, 54, 62, 23, 31, 39, 47, 55, 63};

constexpr AvcScan Transposed(const uint8_t (&scan4x4)[16], const uint8_t* scan8x8) {
  AvcScan scan = {};
  for (int i = 0; i < 16; ++i) scan.scan4x4[i] = static_cast<uint8_t>(scan4x4[i] % 4 * 4 + scan4x4[i] / 4);
  for (int i = 0; i < 64; ++i) scan.scan8x8[i] = static_cast<uint8_t>(scan8x8[i] % 8 * 8 + scan8x8[i] / 8);
  return scan;
}

}  // namespace avc_scan

// By field_pic_flag.
inline constexpr AvcScan kAvcScan[2] = {avc_scan::Transposed(kZigzag4x4, kZigzag.data()),
                                        avc_scan::Transposed(kField4x4, avc_scan::kField8x8)};

}  // namespace tessel
