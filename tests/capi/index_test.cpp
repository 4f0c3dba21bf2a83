// What a file can do with an index, with a stored one, and without any.
#include "capi/port.h"
#include "support/clip.h"

namespace tessel::test {
namespace {

std::string File(Container container) {
  return MakeClipToPlay(container, {{.frames = 100, .numbered = true, .more = "-bf 0 -sc_threshold 0"}}).file;
}

// The luma of the current picture.
int Shown(int32_t port) {
  std::vector<uint8_t> bmp(352 * 288 * 4 + 54);
  uint32_t size = 0;
  if (!Kavra_GetBMP(port, bmp.data(), bmp.size(), &size)) return -1;
  return bmp[54 + 4 * (100 * 352 + 100)] * 219 / 255 + 16;
}

bool OpenWithIndex(int32_t port, const std::string& file, Calls* indexed) {
  return Kavra_SetFileRefCallBack(port, Calls::Count, indexed) && Kavra_OpenFile(port, file.c_str()) &&
         indexed->Reach();
}

bool PlayAndPause(int32_t port) { return Kavra_Play(port, 0) && ShowsAPicture(port) && Kavra_Pause(port, 1); }

TEST(Index, MayBeStoredAndSetAgain) {
  Calls indexed;
  const Port port;
  const std::string file = File(Container::kRecorderStream);
  ASSERT_TRUE(OpenWithIndex(port, file, &indexed));
  uint32_t length = 0, longer = 0;
  EXPECT_FALSE(Kavra_GetRefValue(port, nullptr, &length));
  EXPECT_FALSE(Kavra_GetRefValueEx(port, nullptr, &longer));
  EXPECT_EQ(length, 4u * 48);
  EXPECT_EQ(longer, 4u * 64);
  std::vector<uint8_t> stored(length);
  ASSERT_TRUE(Kavra_GetRefValue(port, stored.data(), &length));

  ASSERT_TRUE(Kavra_OpenFile(port, file.c_str()));  // closes, and so forgets the callback that asks for an index
  _KAVRA_FRAME_POS_ key;
  EXPECT_FALSE(Kavra_GetKeyFramePos(port, 2500, KAVRA_BY_TIME, &key));
  ASSERT_TRUE(Kavra_SetRefValue(port, stored.data(), static_cast<int32_t>(length)));
  ASSERT_TRUE(Kavra_GetKeyFramePos(port, 2500, KAVRA_BY_TIME, &key));
  EXPECT_EQ(key.frame_number, 50u);
  EXPECT_EQ(key.time_ms, 2000u);
  EXPECT_EQ(LoadBe32(&ReadAll(file).at(key.offset_low)), 0x000001BAu);  // a pack begins there
  ASSERT_TRUE(PlayAndPause(port));
  EXPECT_TRUE(Kavra_SetCurrentFrameNum(port, 61));
  EXPECT_NEAR(Shown(port), GreyOf(61), 4);
  EXPECT_EQ(indexed.count, 1);
}

TEST(Index, IsNeededForEverythingButAGuess) {
  const Port port;
  ASSERT_TRUE(Kavra_OpenFile(port, File(Container::kRecorderStream).c_str()));
  ASSERT_TRUE(PlayAndPause(port));
  EXPECT_TRUE(Kavra_SetPlayPos(port, 0.6f));
  EXPECT_GT(Kavra_GetCurrentFrameNum(port), 25u);
  EXPECT_NEAR(Shown(port), GreyOf(static_cast<int>(Kavra_GetCurrentFrameNum(port))), 4);
  EXPECT_FALSE(Kavra_OneByOneBack(port));
  EXPECT_EQ(Kavra_GetLastError(port), KAVRA_ERR_ORDER);

  ASSERT_TRUE(Kavra_OpenFile(port, File(Container::kMp4).c_str()));
  ASSERT_TRUE(PlayAndPause(port));
  EXPECT_FALSE(Kavra_SetPlayPos(port, 0.6f));
  EXPECT_EQ(Kavra_GetLastError(port), KAVRA_ERR_NOT_SUPPORTED);
}

// The 33 bits of MPEG-2 stamps run over every 26.5 hours.
TEST(Positions, OfAFileWhoseStampsWrap) {
  const TestVideo video = {.frames = 100, .numbered = true, .more = "-bf 0 -output_ts_offset 95440"};
  const Port port;
  ASSERT_TRUE(Kavra_OpenFile(port, MakeFile(VideoCommand(video) + "-f mpegts {out}", "ts").c_str()));
  EXPECT_EQ(Kavra_GetFileTime(port), 4u);
}

TEST(Positions, AreGivenInEveryUnit) {
  Calls indexed;
  const Port port;
  ASSERT_TRUE(OpenWithIndex(port, File(Container::kRecorderStream), &indexed));
  constexpr uint32_t kStart = 24u << 26 | 5 << 22 | 17 << 17 | 10 << 12 | 20 << 6 | 30;  // 2024-05-17 10:20:30
  uint32_t start = 0, end = 0;
  EXPECT_EQ(Kavra_GetFileTimeEx(port, &start, &end, 0), 1);
  EXPECT_EQ(start, kStart);
  EXPECT_EQ(end, kStart + 3);

  ASSERT_TRUE(PlayAndPause(port));
  for (const auto& [frame, seconds] : {std::pair{37u, 1u}, {38u, 2u}, {49u, 2u}}) {
    ASSERT_TRUE(Kavra_SetCurrentFrameNum(port, frame));
    EXPECT_EQ(Kavra_GetPlayedTime(port), seconds);
    EXPECT_EQ(Kavra_GetPlayedFrames(port), frame + 1);
    EXPECT_EQ(Kavra_GetSpecialData(port), kStart + 1);
    EXPECT_EQ(Kavra_GetAbsFrameTime(port), 1000 + 40 * frame);  // the stream's clock began a second earlier
  }
  EXPECT_FLOAT_EQ(Kavra_GetPlayPos(port), 0.5f);
  int32_t zone = 0;
  EXPECT_TRUE(Kavra_GetTimeZone(port, &zone));
  EXPECT_EQ(zone, 8 * 60);
  float rate = 0;
  EXPECT_TRUE(Kavra_GetCurrentFrameRateEx(port, &rate));
  EXPECT_FLOAT_EQ(rate, 25);

  ASSERT_TRUE(Kavra_ReversePlay(port));
  EXPECT_TRUE(Comes([&] { return Kavra_GetCurrentFrameNum(port) < 45; }));
}

}  // namespace
}  // namespace tessel::test
