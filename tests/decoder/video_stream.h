// Generates streams for the video decoder: the units as a splitter delivers them, and the pictures that ffmpeg decodes.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/media/frame_info.h"
#include "support/media_files.h"

namespace tessel::test {

struct VideoUnitData {
  std::vector<uint8_t> bytes;  // including the video frame header
  ParsedFrameInfo info;
};

struct VideoStreamData {
  std::vector<VideoUnitData> units;            // in decoding order
  std::vector<std::vector<uint8_t>> pictures;  // in display order; each has the planes Y, Cr and Cb
  uint32_t width = 0;
  uint32_t height = 0;
};

// Returns the stream for a video, which is generated only once. Picture n in display order has the stamp n x 40 ms.
// Units are numbered in decoding order.
const VideoStreamData& StreamOf(const TestVideo& video);

}  // namespace tessel::test
