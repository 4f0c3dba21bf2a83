// Some recorders hide a block of data in their I pictures: in the parity of chroma coefficients, or in the choice of
// Intra 4x4 prediction modes. This collects the bytes while a picture is decoded.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tessel {

class AvcWatermark {
 public:
  static size_t MemorySize(int mb_width, int mb_height) { return size_t{5} * mb_width * mb_height; }

  void Init(uint8_t* memory, int mb_width, int mb_height);
  void Clear();

  // The 128 chroma levels of a macroblock: four Cb blocks, four Cr blocks.
  void ExtractWatermarkBits(const int16_t* chroma_coef);
  // Block (0, 0) of a cache of modes with rows of 8.
  void ExtractModeWatermark(const int8_t* modes, int mb_x, int mb_y);

  // The hidden block, or the raw bytes of the coefficients when they hold none.
  uint32_t Get(const uint8_t** block) const;

 private:
  struct Bytes {
    uint8_t* data = nullptr;
    uint32_t capacity = 0;
    uint32_t size = 0;
    void Add(uint8_t byte) {
      if (size < capacity) data[size++] = byte;
    }
    bool HasBlock() const;
    uint32_t BlockSize() const;  // 0: cut short
  };
  Bytes coefficients_;
  Bytes modes_;
};

}  // namespace tessel
