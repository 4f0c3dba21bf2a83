#include "splitter/timeline.h"

#include <gtest/gtest.h>

#include <cstdlib>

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

// Sound and pictures that leap would be heard as a hole, and be shown late for good. The pictures' stamps leap at the
// 50th one; those of the sound as many milliseconds later as the row says.
TEST(Timeline, RunsOnWhereTheClockOfALiveCameraIsSet) {
  for (const int32_t leap_ms : {50, 300, 5000, 30'000, 86'400'000, -50, -300, -5000, -30'000, -86'400'000}) {
    for (const int sound_follows_ms : {-40, 0, 200}) {
      SCOPED_TRACE(std::to_string(leap_ms) + " " + std::to_string(sound_follows_ms));
      constexpr uint32_t kZero = 100'000'000;
      Timeline timeline(1);
      timeline.live = true;
      const auto stamp = [&](int at_ms, int leaps_at_ms) {
        return kZero + static_cast<uint32_t>(at_ms + (at_ms >= leaps_at_ms ? leap_ms : 0));
      };
      for (int at_ms = 0; at_ms < 6000; at_ms += 20) {
        timeline.came_ms = at_ms + at_ms % 7;  // the network is not even
        if (at_ms % 40 == 0) {
          ParsedFrameInfo picture;
          picture.frame_type = at_ms % 1000 == 0 ? kFrameI : kFrameP;
          timeline.PlaceVideo(stamp(at_ms, 2000), {}, &picture);
          ASSERT_EQ(picture.stamp_ms, static_cast<uint32_t>(at_ms));
        }
        const uint32_t sound_ms = timeline.SoundMs(stamp(at_ms, 2000 + sound_follows_ms)) - kZero;
        ASSERT_NEAR(static_cast<int>(sound_ms), at_ms, 50);
      }
    }
  }
}

// Many cameras begin with the pictures since their last key frame.
TEST(Timeline, KeepsTheStepsOfPicturesThatComeAllAtOnce) {
  for (const int step_ms : {40, 66, 200, 1000}) {
    Timeline timeline(1);
    timeline.live = true;
    for (int at_ms = 0; at_ms < 10 * step_ms; at_ms += step_ms) {
      timeline.came_ms = 0;
      ParsedFrameInfo picture;
      picture.frame_type = at_ms == 0 ? kFrameI : kFrameP;
      timeline.PlaceVideo(static_cast<uint32_t>(at_ms), {}, &picture);
      EXPECT_EQ(picture.stamp_ms, static_cast<uint32_t>(at_ms)) << step_ms;
    }
  }
}

// A camera that leaves pictures out, or was off for a while, has taken the next one at its time.
TEST(Timeline, KeepsThePausesOfACameraAndOfARecording) {
  for (const bool camera : {false, true}) {
    Timeline timeline(1);
    timeline.live = true;
    for (const int at_ms : {0, 40, 80, 240, 280, 5280, 5320}) {
      if (camera) timeline.came_ms = at_ms;
      ParsedFrameInfo picture;
      picture.frame_type = kFrameP;
      timeline.PlaceVideo(static_cast<uint32_t>(at_ms), {}, &picture);
      EXPECT_EQ(picture.stamp_ms, static_cast<uint32_t>(at_ms)) << camera;
    }
  }
}

}  // namespace
}  // namespace tessel::test
