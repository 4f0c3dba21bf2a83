#include "decoder/seek_trail.h"

#include <gtest/gtest.h>

namespace tessel {
namespace {

constexpr uint32_t kKeyDistance = 60;

ParsedFrameInfo Unit(uint32_t number) {
  ParsedFrameInfo unit;
  unit.frame_number = number;
  unit.frame_type = number % kKeyDistance == 0 ? kFrameI : kFrameP;
  return unit;
}

// The codec outputs pictures late, so it gets the next key frame before it outputs the last pictures of a group. Steps
// back among these pictures must not decode the group again each time.
TEST(SeekTrail, RemembersAGroupWhosePicturesAreOutputAfterTheNextKeyFrameIsQueued) {
  SeekTrail trail;
  for (uint32_t i = 0; i <= kKeyDistance; ++i) trail.OnUnit(Unit(i), 0, {});
  for (uint32_t i = kKeyDistance - 5; i < kKeyDistance; ++i) {
    Picture picture;
    picture.record.frame_number = i;
    picture.record.storage = std::make_shared<uint8_t[]>(1);
    trail.OnPicture(picture, SIZE_MAX);
  }
  trail.Expect({SeekPlace::kFrame, kKeyDistance - 2, true});
  EXPECT_TRUE(trail.Begin(Unit(0), 0, {}, true));
}

// A file's own index can give its pictures any numbers. Steps back from the highest number must not loop forever.
TEST(SeekTrail, RepeatsPicturesUpToTheHighestNumber) {
  constexpr uint32_t kLastKey = UINT32_MAX - UINT32_MAX % kKeyDistance;
  SeekTrail trail;
  for (uint32_t i = kLastKey; i != 0; ++i) {
    trail.OnUnit(Unit(i), 0, {});
    Picture picture;
    picture.record.frame_number = i;
    picture.record.storage = std::make_shared<uint8_t[]>(1);
    trail.OnPicture(picture, SIZE_MAX);
  }
  trail.Expect({SeekPlace::kFrame, UINT32_MAX - 1, true});
  ASSERT_TRUE(trail.Begin(Unit(kLastKey), 0, {}, true));
  for (uint32_t i = kLastKey; i != 0; ++i) {
    ASSERT_TRUE(trail.Repeats(Unit(i)));
    trail.RepeatPicturesOf(i);
  }
  EXPECT_TRUE(trail.HasRepeated());
}

}  // namespace
}  // namespace tessel
