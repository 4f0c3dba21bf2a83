#include "decoder/seek_trail.h"

#include <gtest/gtest.h>

namespace tessel {
namespace {

constexpr uint32_t kSecondKey = 60;

ParsedFrameInfo Unit(uint32_t number) {
  ParsedFrameInfo unit;
  unit.frame_number = number;
  unit.frame_type = number % kSecondKey == 0 ? kFrameI : kFrameP;
  return unit;
}

// Pictures leave the codec late. Steps at the end of a group had it decoded again for each of them, since the next key
// frame had gone in before.
TEST(SeekTrail, KnowsTheGroupWhosePicturesComeAfterTheNextKeyFrame) {
  SeekTrail trail;
  for (uint32_t i = 0; i <= kSecondKey; ++i) trail.OnUnit(Unit(i), 0, {});
  for (uint32_t i = kSecondKey - 5; i < kSecondKey; ++i) {
    Picture picture;
    picture.record.frame_number = i;
    picture.record.storage = std::make_shared<uint8_t[]>(1);
    trail.OnPicture(picture, SIZE_MAX);
  }
  trail.Expect({SeekPlace::kFrame, kSecondKey - 2, true});
  EXPECT_TRUE(trail.Begin(Unit(0), 0, {}, true));
}

}  // namespace
}  // namespace tessel
