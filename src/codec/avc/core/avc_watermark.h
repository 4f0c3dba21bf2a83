// Some recorders hide a block of data in their I pictures: in the parity of chroma coefficients, or in the choice of
// Intra 4x4 prediction modes. This collects the bytes while a picture is decoded.
#pragma once

#include <cstdint>
#include <span>

#include "base/bytes/byte_reader.h"

namespace tessel {

struct AvcWatermark {
  static constexpr int kBytesPerMb = 4;  // from the coefficients; the prediction modes add one more

  struct Buffer {
    std::span<uint8_t> room;
    size_t size = 0;
  };
  Buffer coefficients;
  Buffer modes;
};

// Extracts the bytes hidden in the 128 chroma levels of a macroblock, which are those of four Cb and four Cr blocks.
void AVCDEC_ExtractWatermarkBits(AvcWatermark& watermark, const int16_t* chroma_coef);
// Extracts the byte hidden in the 16 prediction modes of an I_NxN macroblock, which are in raster order. The first row
// and column of macroblocks carry no data.
void AVCDEC_ExtractModeWatermark(AvcWatermark& watermark, const int8_t* modes, int mb_x, int mb_y);

// Returns the hidden block, or nothing if it is truncated. If the picture has none, returns the raw bytes extracted
// from the coefficients.
ByteSpan AvcWatermarkBlock(const AvcWatermark& watermark);

}  // namespace tessel
