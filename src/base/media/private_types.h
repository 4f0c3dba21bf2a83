// The sub-types of the private packets in streams.
#pragma once

#include <cstdint>

namespace tessel {

enum PrivateType : uint32_t {
  kPrivateWatermark = 2,
  kPrivateAnalysisFirst = 3,   // analysis data of the first generation
  kPrivateAnalysisSecond = 4,  // analysis data of the second generation
  kPrivateAnalysisFirst2 = 5,  // handled like kPrivateAnalysisFirst
  kPrivateVehicle = 6,
  kPrivateText = 7,
  kPrivateGrid = 8,
  kPrivateAddition9 = 9,  // passed on to the application, with a stamp
  kPrivateAdditional = 11,
  kPrivateBoxes = 12,
  kPrivateOverlayPicture = 13,
  kPrivateBoxes2 = 14,
  kPrivateSegments = 0x0101,  // long data, sent in several packets
  kPrivateThermal = 0x0102,
  kPrivateAddition259 = 0x0103,  // passed on to the application, without a stamp
  kPrivateRegion = 0x0104,
  kPrivateBytes = 0x0801,
};

}  // namespace tessel
