// Writes JPEG pictures in every form that the decoder supports. libjpeg encodes them from levels that a test chooses.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <vector>

#include "support/clip.h"

namespace tessel::test {

struct JpegForm {
  static constexpr int kAll = -1;
  struct Scan {
    int component;  // a component's index, or kAll
    int first = 0, last = 63, previous_bit = 0, low_bit = 0;
  };

  uint32_t width = 200;
  uint32_t height = 120;
  uint32_t factors = 0x221111;  // one digit each for H and V of Y, Cb and Cr; only two digits for grey
  bool progressive = false;     // with libjpeg's default scans
  uint32_t restart_interval = 0;
  std::vector<Scan> scans{};  // if not empty, these replace the default scans

  int Components() const { return factors > 0xFF ? 3 : 1; }
  int H(int component) const { return V(component, 4); }
  int V(int component, int shift = 0) const { return factors >> (8 * (Components() - 1 - component) + shift) & 15; }
};

using JpegLevels = std::array<int16_t, 64>;  // row by row
// Returns the quantiser step of a level. The DC has a step of 8, so its level is the block's mean minus 128.
constexpr int JpegStep(int component, int place) { return place == 0 ? 8 : 1 + (place + 3 * (component > 0)) % 6; }

// Writes a picture. `levels` returns the levels of a block, whose column and row are counted in its component.
// Sequential pictures use the typical Huffman tables.
std::vector<uint8_t> WriteJpeg(const JpegForm& form,
                               const std::function<JpegLevels(int component, int x, int y)>& levels);

// Makes pictures of flat tiles, which decode to the same samples with any inverse transform and chroma sampling. Each
// form is used for three pictures in turn. The first form determines the size of the video.
CodedVideo JpegMosaic(const std::vector<JpegForm>& forms, uint32_t frames = 40);

// Writes a 4:2:0 picture that hides one byte in each MCU, and zeros after the last byte.
std::vector<uint8_t> JpegHiding(const JpegForm& form, const std::vector<uint8_t>& bytes);

}  // namespace tessel::test
