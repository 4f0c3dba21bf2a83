// A JPEG decoder with its memory and planes, for tests and benchmarks.
#pragma once

#include <stdexcept>
#include <vector>

#include "codec/mjpeg/decoder.h"

namespace tessel::test {

using Bytes = std::vector<uint8_t>;

class MjpegSession {
 public:
  // Creates a decoder for pictures like this one.
  explicit MjpegSession(ByteSpan picture) {
    JpegStreamInfo coding;
    JpegImageInfo image{.stream_info = &coding};
    Check(MJPEGDEC_GetImageInfo(picture.data(), static_cast<uint32_t>(picture.size()), &image));
    VideoDecParam param{.width = static_cast<int32_t>(image.width),
                        .height = static_cast<int32_t>(image.height),
                        .stream_info = &coding};
    Check(MJPEGDEC_GetMemSize(&param));
    memory_.assign(param.memory_size + 1, 0xC9);
    param.memory = &memory_[1];  // not aligned
    Check(MJPEGDEC_Create(&param, &decoder));
    Check(MJPEGDEC_SetWatermarkEnable(decoder, 1));
    const size_t luma = static_cast<size_t>(param.width & ~1) * (param.height & ~1);
    planes_ = {Bytes(luma), Bytes(luma / 4), Bytes(luma / 4)};
  }

  void UseKernelsFor(uint32_t cpu_features) { decoder->kernels = &MjpegIdctSlotsFor(cpu_features); }

  CodecResult Decode(ByteSpan picture) {
    io.planes[0] = {planes_[0].data(), planes_[1].data(), planes_[2].data()};
    io.input = const_cast<uint8_t*>(picture.data());
    io.input_length = static_cast<uint32_t>(picture.size());
    return MJPEGDEC_Decode(decoder, &io);
  }

  // Returns the planes of the last picture: Y, Cb, Cr.
  Bytes Picture() const {
    Bytes picture;
    for (const Bytes& plane : planes_) picture.insert(picture.end(), plane.begin(), plane.end());
    return picture;
  }
  // Decodes a picture and returns its planes, or nothing if that fails.
  Bytes PictureOf(ByteSpan picture) { return Decode(picture) == CODEC_OK ? Picture() : Bytes(); }

  Bytes Watermark() const {
    const uint8_t* block = nullptr;
    const uint32_t size = MJPEGDEC_GetWatermark(decoder, &block);
    return Bytes(block, block + size);
  }

  MjpegDecoder* decoder = nullptr;
  VideoDecIo io;

 private:
  static void Check(CodecResult result) {
    if (result != CODEC_OK) throw std::runtime_error("can't create a JPEG decoder");
  }

  Bytes memory_;
  std::array<Bytes, 3> planes_;
};

}  // namespace tessel::test
