// An MPEG-4 decoder with its memory, and the stream that several tests use.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "codec/mpeg4/mpeg4dec.h"
#include "support/media_files.h"

namespace tessel::test::mpeg4 {

using Bytes = std::vector<uint8_t>;

class Decoder {
 public:
  Decoder(int width, int height) : picture(width * height * 3 / 2) {
    VideoDecParam param{.width = width, .height = height};
    EXPECT_EQ(MPEG4DEC_GetMemSize(&param), CODEC_OK);
    memory_.assign(param.memory_size, 0xC9);
    param.memory = memory_.data();
    EXPECT_EQ(MPEG4DEC_Create(&param, &handle), CODEC_OK);
  }

  // Decodes a copy of the unit in a block of exactly its size, so that sanitizers detect reads past its end.
  CodecResult Decode(ByteSpan unit) {
    Bytes input(unit.begin(), unit.end());
    VideoDecIo io{.planes = {PlanesOf(picture)}, .input = input.data()};
    io.input_length = static_cast<uint32_t>(input.size());
    return MPEG4DEC_Decode(handle, &io);
  }

  static PicturePlanes PlanesOf(Bytes& picture) {
    return {.y = picture.data(), .cb = &picture[picture.size() / 6 * 5], .cr = &picture[picture.size() / 6 * 4]};
  }

  Mpeg4DecContext* handle = nullptr;
  Bytes picture;  // Y, Cr, Cb

 private:
  Bytes memory_;
};

// Encodes a video of a noisy picture that rotates and sways, so that vectors differ from block to block and point
// outside the picture on all sides. `field_order` is a mode of ffmpeg's filter setfield.
inline std::filesystem::path MovingStream(const std::string& options, int width = 176, int height = 144,
                                          const std::string& field_order = "auto") {
  const std::string crop = std::to_string(width) + ":" + std::to_string(height);
  const std::string filters = "-vf 'noise=alls=12:allf=t,rotate=n*0.04,crop=" + crop +
                              ":80+60*sin(n/3):70+40*cos(n/2),setfield=" + field_order + "' -q:v 4 ";
  const TestVideo video = {.codec = "mpeg4", .frames = 20, .key_distance = 12, .more = filters + options};
  return MakeFile(VideoCommand(video) + "-f m4v {out}", "m4v");
}

}  // namespace tessel::test::mpeg4
