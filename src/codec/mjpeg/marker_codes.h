// The byte after the 0xFF of a marker (T.81 table B.1).
#pragma once

#include <cstdint>

namespace tessel {

enum JpegMarker : uint8_t {
  kJpegSof0 = 0xC0,  // baseline
  kJpegSof1 = 0xC1,  // extended sequential
  kJpegSof2 = 0xC2,  // progressive
  kJpegSof3 = 0xC3,  // lossless
  kJpegDht = 0xC4,
  kJpegDac = 0xCC,
  kJpegSof15 = 0xCF,
  kJpegRst0 = 0xD0,
  kJpegRst7 = 0xD7,
  kJpegSoi = 0xD8,
  kJpegEoi = 0xD9,
  kJpegSos = 0xDA,
  kJpegDqt = 0xDB,
  kJpegDri = 0xDD,
  kJpegApp0 = 0xE0,
  kJpegApp14 = 0xEE,
  kJpegApp15 = 0xEF,
  kJpegLsParameters = 0xF8,  // preset parameters of JPEG-LS
  kJpegCom = 0xFE,
};

}  // namespace tessel
