// The video object layer header of MPEG-4 Part 2 (ISO/IEC 14496-2 6.2.3), for the frame probe and the decoder.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "base/bytes/byte_reader.h"

namespace tessel {

using Mpeg4QuantMatrix = std::array<uint8_t, 64>;  // row by row

struct Mpeg4ObjectLayer {
  bool low_delay = false;              // no B-VOPs; if the header does not say, only true for the Simple object type
  uint32_t ticks_per_second = 0;       // vop_time_increment_resolution
  int time_increment_bits = 1;         // 1 to 16
  uint32_t fixed_ticks_per_frame = 0;  // 0 if the rate is not fixed
  uint32_t width = 0;
  uint32_t height = 0;
  bool interlaced = false;
  bool sprites = false;  // static sprites or global motion compensation; if true, the members below are not set

  int quant_precision = 5;
  bool mpeg_quantisation = false;
  std::optional<Mpeg4QuantMatrix> intra_matrix, inter_matrix;  // empty if the default applies
  bool quarter_sample = false;
  // The layer has samples that are not 8 bits wide, a quant_precision of 0, complexity estimation, data partitioning,
  // newpred, reduced resolution or scalability.
  bool rare_tools = false;
};

// Reads a layer header, which begins after its start code. Returns nothing if the layer is not rectangular, or if the
// header ends before the size of the picture.
std::optional<Mpeg4ObjectLayer> ReadMpeg4ObjectLayer(ByteSpan header);

}  // namespace tessel
