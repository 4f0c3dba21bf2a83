// Writes the header of a baseline picture with the typical Huffman tables (T.81 K.3), for coded data that arrives
// without a header.
#pragma once

#include <array>
#include <cstdint>

#include "codec/mjpeg/mjpegdec.h"

namespace tessel {

// The quantiser steps in the order in which a header contains them, which is zigzag order.
struct JpegEncTables {
  std::array<uint8_t, 64> luma;
  std::array<uint8_t, 64> chroma;
};

// Returns the typical quantiser tables (T.81 K.1), scaled as in RFC 2435, 4.2. `quality` is clamped to 1 to 100.
JpegEncTables MJPEGDEC_ScaleQuantTables(uint32_t quality);

// Returns all headers from SOI to the end of SOS. Both chroma components must have sampling factors of 1x1.
std::array<uint8_t, kJpegHeaderSize> MJPEGDEC_WriteHeaders(const JpegEncTables& tables, uint32_t width, uint32_t height,
                                                           JpegSamplingCode sampling);

}  // namespace tessel
