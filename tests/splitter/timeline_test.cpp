#include "splitter/timeline.h"

#include <gtest/gtest.h>

namespace tessel::test {
namespace {

TEST(Timeline, SoundKeepsItsStampsWhenTheyWrapAfterSevenWeeks) {
  constexpr uint32_t kZero = 7000, kBeforeTheWrap = 0u - 5000;
  Timeline timeline;
  ParsedFrameInfo key;
  key.frame_type = kFrameI;
  timeline.PlaceVideo(kZero, {}, true, &key);
  EXPECT_EQ(timeline.PlaceAudio(kZero - 500), 0u);  // from before the first picture

  timeline.PlaceVideo(kZero + kBeforeTheWrap, {}, false, &key);
  EXPECT_EQ(timeline.PlaceAudio(kZero + kBeforeTheWrap), kBeforeTheWrap);
}

}  // namespace
}  // namespace tessel::test
