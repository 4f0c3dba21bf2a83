// A surface in the layout of graphics cards. It may be larger than its picture, with padded rows and interleaved
// chroma.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <vector>

#include "platform/test_pictures.h"
#include "platform/video_output.h"

namespace tessel::test {

class FakeSurface : public VideoSurface {
 public:
  FakeSurface(const Picture& picture, uint32_t width, uint32_t height, uint32_t pitch)
      : width_(width), height_(height), pitch_(pitch), bits_(size_t{pitch} * height * 3 / 2) {
    const uint8_t* cr = &picture.bytes[picture.width * picture.height];
    const uint8_t* cb = cr + picture.width * picture.height / 4;
    for (uint32_t y = 0; y < picture.height; ++y) {
      std::copy_n(&picture.bytes[y * picture.width], picture.width, &bits_[y * pitch]);
    }
    for (uint32_t y = 0; y < picture.height / 2; ++y) {
      for (uint32_t x = 0; x < picture.width; x += 2) {
        bits_[(height + y) * pitch + x] = *cb++;
        bits_[(height + y) * pitch + x + 1] = *cr++;
      }
    }
  }

  bool GetDesc(uint32_t* width, uint32_t* height) override {
    *width = width_;
    *height = height_;
    return true;
  }
  bool LockRect(const uint8_t** bits, uint32_t* pitch) override {
    if (lost) return false;
    *bits = bits_.data();
    *pitch = pitch_;
    ++locks;
    return true;
  }
  void UnlockRect() override { --locks; }

  const uint8_t* AsData() const { return reinterpret_cast<const uint8_t*>(static_cast<const VideoSurface*>(this)); }
  // Returns the surface as hardware decoders store it in a DecodedFrameRecord.
  std::shared_ptr<const uint8_t[]> Lend() const {
    return {AsData(), [](const uint8_t*) {}};
  }

  int locks = 0;
  bool lost = false;

 private:
  uint32_t width_, height_, pitch_;
  std::vector<uint8_t> bits_;
};

}  // namespace tessel::test
