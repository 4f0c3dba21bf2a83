// The fixture for tests of fisheye views, and functions that describe views.
#pragma once

#include <cstring>

#include "capi/still.h"
#include "support/xvfb.h"

namespace tessel::test {

inline constexpr uint32_t kWall = KAVRA_FEC_PLACE_WALL, kFloor = KAVRA_FEC_PLACE_FLOOR;
inline constexpr uint32_t kCeiling = KAVRA_FEC_PLACE_CEILING;
inline constexpr uint32_t kPtz = KAVRA_FEC_CORRECT_PTZ, k360 = KAVRA_FEC_CORRECT_360, k180 = KAVRA_FEC_CORRECT_180;
inline constexpr uint32_t kHalfSphere = KAVRA_FEC_CORRECT_HALF_SPHERE, kUncorrected = 0;

inline tagFECParam Param(uint32_t fields, tagPTZParam position = {}, float range = 0, float angle = 0) {
  return {fields, 0, position, 0, 1, 0, 1, range, angle, {}};
}
inline tagFECParam Looking(tagPTZParam position, float range = 0.5f) {
  return Param(KAVRA_FEC_FIELD_PTZ | KAVRA_FEC_FIELD_RANGE, position, range);
}
inline tagFECParam CircleAt(float left, float right, float top, float bottom) {
  return {KAVRA_FEC_FIELD_CIRCLE, 0, {}, left, right, top, bottom, 0, 0, {}};
}

// Converts pixels of four bytes with blue first.
inline Screenshot FromPixels(const void* bytes, int width, int height, bool bottom_up = false) {
  Screenshot picture{width, height, std::vector<uint32_t>(size_t{1} * width * height)};
  for (int y = 0; y < height; ++y) {
    const char* const row = static_cast<const char*>(bytes) + size_t{4} * width * (bottom_up ? height - 1 - y : y);
    std::memcpy(&picture.pixels[size_t{1} * y * width], row, size_t{4} * width);
  }
  for (uint32_t& pixel : picture.pixels) pixel &= 0xFFFFFF;
  return picture;
}

class FisheyeViews : public testing::Test {
 protected:
  // Returns a recording of 12 pictures in which the colour of each pixel gives its position: red across, green down.
  // Blue is 20 times the picture's number. Pictures from number 6 on have a different size.
  static std::string Map() {
    const auto part = [](const char* size, const char* first) {
      return SlowRecording(std::string("color=size=") + size +
                           ":rate=1:duration=6,format=gbrp,geq=r=255*X/W:g=255*Y/H:b=20*(N+" + first + ")");
    };
    const std::string small = part("256x256", "0"), large = part("384x320", "6");
    return MakeFile("for part in " + Quoted(small) + " " + Quoted(large) + "; do " + kFfmpeg +
                        "-i \"$part\" -c copy -f h264 -; done | " + kFfmpeg +
                        "-r 1 -f h264 -i - -c copy -f mpegts {out}",
                    "ts");
  }

  void Start(const std::string& file = Map()) {
    ASSERT_NO_FATAL_FAILURE(PauseIn(port_, file));
    ASSERT_TRUE(Kavra_FEC_Enable(port_));
  }
  uint32_t Add(uint32_t place, uint32_t correction, uintptr_t window = 0) {
    int32_t view = 0;
    EXPECT_TRUE(Kavra_FEC_GetPort(port_, &view, place, correction));
    EXPECT_TRUE(Kavra_FEC_SetWnd(port_, view, window));
    return view;
  }
  uint32_t Set(uint32_t view, const tagFECParam& param) { return Error(Kavra_FEC_SetParam(port_, view, &param)); }
  uint32_t Error(KAVRA_BOOL result) const { return ErrorOf(port_, result); }

  Screenshot Capture(uint32_t view) {
    EXPECT_TRUE(Kavra_FEC_Capture(port_, view, KAVRA_FEC_CAPTURE_BMP, buffer_.data()));
    int32_t size[2];
    std::memcpy(size, &buffer_[18], sizeof size);
    return FromPixels(&buffer_[54], size[0], size[1], /*bottom_up=*/true);
  }

  Xvfb screen_;
  std::vector<char> buffer_ = std::vector<char>(KAVRA_FEC_CAPTURE_BYTES);
  const Port port_;
};

}  // namespace tessel::test
