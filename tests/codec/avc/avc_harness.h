// Decodes whole H.264 streams with the decoder under test, and with ffmpeg to compare.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "codec/avc/avcdec.h"
#include "core/bytes/byte_reader.h"

namespace tessel::test {

struct AvcFrame {
  std::vector<uint8_t> samples;  // Y, Cb, Cr at their coded size, fields woven
  int32_t order = 0;
  bool order_restart = false;
  CodecResult result = 0;
};

struct AvcRun {
  CodecResult create_result = 0;
  bool stopped = false;          // a picture failed and the decoder gave up
  int32_t no_picture = 0;        // units without one
  std::vector<AvcFrame> frames;  // as they came back, damaged ones included
};

struct AvcRunOptions {
  int threads = 1;
  bool tolerate_errors = false;
  bool bslice_deblocking = true;
  bool restart = false;  // after a stop go on with a new decoder at the next key frame, as a player does
};

// Access units of a byte stream, the two fields of a frame together.
std::vector<std::vector<uint8_t>> CutAvcUnits(ByteSpan stream);

AvcRun DecodeAvc(const std::vector<std::vector<uint8_t>>& units, const AvcRunOptions& options = {});

// The frames in the order in which they are shown.
std::vector<AvcFrame> InDisplayOrder(std::vector<AvcFrame> frames);

// What ffmpeg makes of a file, frames of `frame_size` bytes in display order.
std::vector<std::vector<uint8_t>> ReferenceFrames(const std::filesystem::path& file, size_t frame_size);

// Empty when the decoder gives what ffmpeg gives; else what differs.
std::string CompareWithReference(const std::filesystem::path& file, const AvcRunOptions& options = {});

}  // namespace tessel::test
