// Reads MPEG-2 elementary streams, with the pictures that ffmpeg decodes from them.
#pragma once

#include <filesystem>

#include "support/clip.h"

namespace tessel::test {

enum class Mpeg2Units {
  kFrames,
  kPictures,         // each field in a unit of its own, with the stamp of its frame
  kStampedPictures,  // each field in a unit of its own, with its own stamp; `place` and `rate` count fields
};

// Reads a stream. ffmpeg can't write field pictures, but tests/data has two streams of them. The standard's reference
// encoder made these from synthetic pictures of 176x160:
//   fields_dual_prime.m2v     12 frames: I + P pairs; field, 16x8 and dual-prime prediction; alternate scan
//   fields_b_open_groups.m2v  13 frames: B frames in pairs, bottom field first, 16x8 prediction, open groups
CodedVideo ReadMpeg2(const std::filesystem::path& file, Mpeg2Units units = Mpeg2Units::kFrames);

// Rewrites a stream of field pictures so that a copy of each I field replaces the P field after it.
std::filesystem::path WithIntraFieldPairs(const std::filesystem::path& file);

// Encodes a test video as MPEG-2, whatever its `codec` says.
CodedVideo EncodeMpeg2(TestVideo video);

}  // namespace tessel::test
