// An MPEG-2 decoder with its memory and planes, and the streams that several tests use.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "codec/mpeg2/mpeg2dec.h"
#include "support/mpeg2_video.h"

namespace tessel::test::mpeg2 {

using Bytes = std::vector<uint8_t>;

// The planes of a picture, each in a block of exactly the necessary size.
struct Planes {
  Planes(size_t width, size_t height) : y(width * height), cb(width / 2 * (height / 2)), cr(cb) {}

  Mpeg2PlaneSet Set() { return {y.data(), cb.data(), cr.data()}; }
  Bytes Picture() const {  // with the planes in the same order as in CodedVideo::shown
    Bytes all = y;
    for (const Bytes* plane : {&cr, &cb}) all.insert(all.end(), plane->begin(), plane->end());
    return all;
  }

  Bytes y, cb, cr;
};

class Decoder {
 public:
  Decoder(uint32_t width, uint32_t height) : planes(width, height) {
    VideoDecParam param{.width = static_cast<int32_t>(width), .height = static_cast<int32_t>(height)};
    MPEG2DEC_GetMemSize(&param);
    memory_.assign(param.memory_size + 1, 0xC9);
    param.memory = memory_.data() + 1;
    EXPECT_EQ(MPEG2DEC_Create(&param, &handle), CODEC_OK);
  }
  explicit Decoder(const CodedVideo& video) : Decoder(video.width, video.height) {}

  CodecResult Decode(ByteSpan unit) {
    Bytes exact(unit.begin(), unit.end());
    VideoDecIo io{.planes = {planes.Set()}, .input = exact.data(), .input_length = static_cast<uint32_t>(exact.size())};
    return MPEG2DEC_Decode(handle, &io);
  }
  // Decodes a unit. Returns whether the result is the expected picture of the video.
  bool DecodesCorrectly(const CodedVideo& video, const CodedVideo::Unit& unit) {
    return Decode(unit.bytes) == CODEC_OK && planes.Picture() == video.shown.at(unit.place);
  }

  Mpeg2DecContext* handle = nullptr;
  Planes planes;

 private:
  Bytes memory_;
};

inline CodedVideo DualPrimeFields(Mpeg2Units units = Mpeg2Units::kFrames) {
  return ReadMpeg2(TESSEL_TEST_DATA "/fields_dual_prime.m2v", units);
}
inline CodedVideo FieldsWithB(Mpeg2Units units = Mpeg2Units::kFrames) {
  return ReadMpeg2(TESSEL_TEST_DATA "/fields_b_open_groups.m2v", units);
}
// Encodes a video with the picture types I P B B P B B I B B ...
inline CodedVideo Encoded(int width, int height, const std::string& options = "") {
  return EncodeMpeg2({.width = width, .height = height, .frames = 13, .key_distance = 9, .more = "-bf 2 " + options});
}

inline Bytes operator+(Bytes a, const Bytes& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

}  // namespace tessel::test::mpeg2
