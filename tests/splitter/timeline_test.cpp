#include "splitter/timeline.h"

#include <gtest/gtest.h>

namespace tessel::test {
namespace {

TEST(Timeline, SoundKeepsItsStampsWhenTheyWrapAfterSevenWeeks) {
  constexpr uint32_t kZero = 7000, kBeforeTheWrap = 0u - 5000, kStep = 60000;
  Timeline timeline(1);
  ParsedFrameInfo key;
  key.frame_type = kFrameI;
  timeline.PlaceVideo(kZero, {}, &key);
  AudioFrameInfo sound;
  timeline.PlaceAudio(kZero - 500, &sound);  // from before the first picture
  EXPECT_EQ(sound.stamp_ms, 0u);
  EXPECT_EQ(sound.early_ms, 500u);

  for (uint32_t stamp = 0; stamp < kBeforeTheWrap - kStep;) {
    timeline.PlaceVideo(kZero + (stamp += kStep), {}, &key);
  }
  timeline.PlaceVideo(kZero + kBeforeTheWrap, {}, &key);
  timeline.PlaceAudio(kZero + kBeforeTheWrap, &sound);
  EXPECT_EQ(sound.stamp_ms, kBeforeTheWrap);
  EXPECT_EQ(sound.early_ms, 0u);
}

}  // namespace
}  // namespace tessel::test
