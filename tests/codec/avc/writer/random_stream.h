// Generates valid streams of small pictures in which most choices are random. The pictures show only noise, but the
// streams use features that x264 never uses: field pictures, all memory management operations and list commands, gaps
// in frame_num, B partitions below 8x8, vectors that point far outside the picture, slices with different settings, and
// changing parameter sets.
#pragma once

#include "codec/avc/writer/headers.h"

namespace tessel::test::avc {

struct Recipe {
  bool cabac = false;
  bool fields = false;
  bool bottom_first = false;
  bool b_slices = false;
  bool temporal_direct = false;
  bool direct_4x4 = false;  // without direct_8x8_inference_flag
  bool marking = false;     // with memory management operations and long-term references
  bool gaps = false;
  int order_type = 0;
  // Every macroblock is a slice of its own and has a single flat value, which is the label of a picture. Intra
  // macroblocks, such as the first one of each frame or field, show the label of that picture. The others show the
  // labels of its references. So the expected pictures are known without ffmpeg, and such a stream may also contain
  // what ffmpeg decodes differently from the standard.
  bool labelled = false;
};

struct Stream {
  std::vector<Bytes> units;   // each with both fields of a frame
  std::vector<Bytes> labels;  // by unit and macroblock, starting with the top field
};

Stream RandomStream(const Recipe& recipe, uint32_t seed);

}  // namespace tessel::test::avc
