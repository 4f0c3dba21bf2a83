// Every way to a place in a file, for each container: the picture there is the one that was asked for.
#include <atomic>

#include "capi/decoded.h"
#include "capi/port.h"

namespace tessel::test {
namespace {

// The luma of the current picture.
int Shown(int32_t port) {
  std::vector<uint8_t> bmp(352 * 288 * 4 + 54);
  uint32_t size = 0;
  if (!Kavra_GetBMP(port, bmp.data(), bmp.size(), &size)) return -1;
  return bmp[54 + 4 * (100 * 352 + 100)] * 219 / 255 + 16;
}

class Seek : public testing::TestWithParam<const char*> {};

TEST_P(Seek, FindsThePicture) {
  std::atomic<int> indexed = 0;
  const Port port;
  const TestVideo video{.frames = 100, .numbered = true, .more = "-bf 0"};
  const std::string file = MakeFile(VideoCommand(video) + "-f " + GetParam() + " {out}", GetParam());
  EXPECT_TRUE(Kavra_SetFileRefCallBack(
      port, [](int32_t, void* user) { ++*static_cast<std::atomic<int>*>(user); }, &indexed));
  ASSERT_TRUE(Kavra_OpenFile(port, file.c_str()));
  ASSERT_TRUE(Comes([&] { return indexed == 1; }));
  EXPECT_EQ(Kavra_GetFileTotalFrames(port), 100u);
  EXPECT_EQ(Kavra_GetFileTime(port), 4u);
  ASSERT_TRUE(Kavra_Play(port, 0));
  ASSERT_TRUE(Comes([&] { return Kavra_GetCurrentFrameNum(port) > 0; }));
  ASSERT_TRUE(Kavra_Pause(port, 1));

  EXPECT_TRUE(Kavra_SetCurrentFrameNum(port, 61));
  EXPECT_EQ(Kavra_GetCurrentFrameNum(port), 61u);
  EXPECT_NEAR(Shown(port), GreyOf(61), 4);
  EXPECT_TRUE(Kavra_SetPlayedTimeEx(port, 40 * 33));
  EXPECT_EQ(Kavra_GetPlayedTimeEx(port), 40u * 33);
  EXPECT_NEAR(Shown(port), GreyOf(33), 4);
  EXPECT_TRUE(Kavra_SetPlayPos(port, 0.5f));
  EXPECT_NEAR(Shown(port), GreyOf(49), 4);
  EXPECT_TRUE(Kavra_OneByOne(port));
  EXPECT_NEAR(Shown(port), GreyOf(50), 4);
  EXPECT_TRUE(Kavra_OneByOneBack(port));
  EXPECT_NEAR(Shown(port), GreyOf(49), 4);

  _KAVRA_FRAME_POS_ key;
  EXPECT_TRUE(Kavra_GetNextKeyFramePos(port, 49, KAVRA_BY_FRAME, &key));
  EXPECT_FALSE(Kavra_GetNextKeyFramePos(port, 99, KAVRA_BY_FRAME, &key));
  EXPECT_EQ(Kavra_GetLastError(port), KAVRA_ERR_NO_KEY_FRAME);
}
INSTANTIATE_TEST_SUITE_P(Files, Seek, testing::Values("mp4", "mpegts"),
                         [](const auto& row) { return std::string(row.param); });

}  // namespace
}  // namespace tessel::test
