// Streams for the video front end: units as a splitter hands them on, and the pictures that ffmpeg makes of them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/media/frame_info.h"
#include "support/media_files.h"

namespace tessel::test {

struct VideoUnitData {
  std::vector<uint8_t> bytes;  // behind the video frame header
  ParsedFrameInfo info;
};

struct VideoStreamData {
  std::vector<VideoUnitData> units;            // in decoding order
  std::vector<std::vector<uint8_t>> pictures;  // in display order: Y, Cr, Cb
  uint32_t width = 0;
  uint32_t height = 0;
};

// Picture n of the display order is stamped n x 40 ms, units are numbered as they come. Kept for all tests.
const VideoStreamData& StreamOf(const TestVideo& video);

}  // namespace tessel::test
