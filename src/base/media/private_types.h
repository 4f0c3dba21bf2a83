// The sub-types of private packets. They are stored in streams.
#pragma once

#include <cstdint>

namespace tessel {

enum PrivateType : uint32_t {
  kPrivateWatermark = 2,
  kPrivateAnalysis3 = 3,  // 3 to 5: analysis data, whose kind the qualifier tells
  kPrivateAnalysis4 = 4,
  kPrivateAnalysis5 = 5,
  kPrivateVehicle = 6,
  kPrivateOemText = 7,
  kPrivateBitmap = 8,
  kPrivateAddition9 = 9,
  kPrivateRecord11 = 11,
  kPrivateBlock12 = 12,
  kPrivateRecord13 = 13,
  kPrivateBlock14 = 14,
  kPrivateSegments = 0x0101,
  kPrivateBlock258 = 0x0102,
  kPrivateAddition259 = 0x0103,
  kPrivateBlock260 = 0x0104,
  kPrivateBlock2049 = 0x0801,
};

}  // namespace tessel
