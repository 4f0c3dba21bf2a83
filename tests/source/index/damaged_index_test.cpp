// Files that strangers may have written: whatever is in them, the index comes to an end and needs little memory.
#include <gtest/gtest.h>

#include <string>

#include "source/index/index_of.h"
#include "support/access_units.h"
#include "support/damage.h"
#include "support/own_stream.h"
#include "support/program_stream.h"

namespace tessel {
namespace {

std::vector<uint8_t> Make(const std::string& format) {
  const test::TestVideo video{.width = 96, .height = 64, .frames = 20, .key_distance = 5};
  if (format == "mp4" || format == "mpegts") {
    return test::ReadAll(test::MakeFile(test::VideoCommand(video) + "-f " + format + " {out}", format));
  }
  const std::vector<uint8_t> pictures = test::ElementaryStream(video);
  test::ProgramStream plain({}), recorder({.maker = true});
  test::OwnStream own({});
  uint64_t stamp = 0;
  for (const test::AccessUnit& unit : test::CutAccessUnits(pictures, kCodecH264)) {
    plain.Video(unit.bytes, unit.key, stamp);
    recorder.Video(unit.bytes, unit.key, stamp);
    own.Video(unit.bytes, unit.key ? kFrameI : kFrameP);
    stamp += 3600;
  }
  return format == "own" ? own.bytes() : format == "recorder" ? recorder.bytes() : plain.bytes();
}

class DamagedIndex : public testing::TestWithParam<const char*> {};

TEST_P(DamagedIndex, ComesToAnEnd) {
  const std::vector<uint8_t> good = Make(GetParam());
  ASSERT_EQ(test::IndexOf(good).key_frames.size(), 4u);
  const auto index = [](ByteSpan damaged) { test::IndexOf({damaged.begin(), damaged.end()}); };
  EXPECT_EQ(test::TryDamaged(good, index, {.seconds = 0.3}), "");
}

INSTANTIATE_TEST_SUITE_P(Formats, DamagedIndex, testing::Values("mp4", "mpegts", "program_stream", "recorder", "own"),
                         [](const auto& info) { return std::string(info.param); });

}  // namespace
}  // namespace tessel
