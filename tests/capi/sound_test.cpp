#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

#include "capi/port.h"
#include "support/recorder.h"

namespace tessel::test {
namespace {

struct Heard {
  uint32_t stamp_ms;
  int peak;
};

void Listen(int32_t, const uint8_t* data, uint32_t size, const _KAVRA_FRAME_INFO_* info, void* user, uint32_t) {
  if (info->type != KAVRA_FRAME_AUDIO) return;
  int peak = 0;
  for (uint32_t at = 0; at < size; at += 2) peak = std::max(peak, std::abs(static_cast<int16_t>(LoadLe16(data + at))));
  static_cast<Recorder<Heard>*>(user)->Add({info->stamp_ms, peak});
}

TEST(Sound, AfterASeekIsOnlyFromTheNewPosition) {
  // The sound is loud for five seconds, then silent. ffmpeg ends it about a second before the pictures.
  std::string command = VideoCommand({.frames = 200, .numbered = true, .more = "-bf 0 -c:a libmp3lame"});
  command.replace(command.find(" -f lavfi"), 0, " -f lavfi -i 'aevalsrc=0.5*sin(3000*t)*lt(t\\,5):d=8'");
  Recorder<Heard> heard;
  Calls indexed, ends;
  Port port;
  ASSERT_TRUE(Kavra_SetFileRefCallBack(port, Calls::Count, &indexed));
  ASSERT_TRUE(Kavra_OpenFile(port, MakeFile(command + "-f mpegts {out}", "ts").c_str()));
  ASSERT_TRUE(Kavra_SetDecCallBackExMend(port, Listen, nullptr, 0, &heard));
  ASSERT_TRUE(Kavra_SetFileEndCallback(port, Calls::Count, &ends));
  ASSERT_TRUE(Kavra_PlaySound(port));
  ASSERT_TRUE(indexed.Reach());
  ASSERT_TRUE(Kavra_Play(port, 0));
  ASSERT_TRUE(heard.WaitFor(5));
  ASSERT_TRUE(Kavra_SetPlayedTimeEx(port, 6000));
  ASSERT_TRUE(ends.Reach());

  const std::vector<Heard> blocks = heard.Entries();
  EXPECT_GT(blocks[4].peak, 10000);
  EXPECT_GT(blocks.back().stamp_ms, 6800u);
  for (const Heard& block : blocks) EXPECT_TRUE(block.stamp_ms < 5500 || block.peak <= 1) << block.stamp_ms;
}

TEST(Sound, AfterASeekDoesNotWaitForTheNextPicture) {
  const std::string file = MakeFile(
      "ffmpeg -nostdin -y -v error -f lavfi -i testsrc2=size=96x64:rate=1 -f lavfi -i sine -t 9 -c:v libx264 -bf 0 "
      "-g 2 -c:a mp2 -f mpegts {out}",
      "ts");
  Recorder<Heard> heard;
  Calls indexed;
  Port port;
  ASSERT_TRUE(Kavra_SetFileRefCallBack(port, Calls::Count, &indexed));
  ASSERT_TRUE(Kavra_OpenFile(port, file.c_str()) && indexed.Reach());
  ASSERT_TRUE(Kavra_SetDecCallBackExMend(port, Listen, nullptr, 0, &heard));
  ASSERT_TRUE(Kavra_PlaySound(port) && Kavra_Play(port, 0) && Kavra_Pause(port, 1));
  ASSERT_TRUE(Kavra_SetPlayedTimeEx(port, 5000));
  heard.Clear();
  ASSERT_TRUE(Kavra_Pause(port, 0) && heard.WaitFor(1));
  EXPECT_LT(heard.Entries()[0].stamp_ms, 5300u);
}

}  // namespace
}  // namespace tessel::test
