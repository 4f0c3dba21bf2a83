// Copies a decoded picture into the planes that the caller passed in with the unit.
#pragma once

#include "codec/common/video_dec.h"

struct AVFrame;

namespace tessel {

struct HevcOutputFormat {
  int32_t width = 0;
  int32_t height = 0;
  bool high_bit_depth = false;
};

// Returns false and leaves the planes untouched if the picture is too small or its sample format doesn't match
// `format`.
bool WritePicture(const AVFrame& picture, const HevcOutputFormat& format, VideoDecIo* io);

}  // namespace tessel
