// Tests watermarks and missing tables in MJPEG streams, through the public interface.
#include <gtest/gtest.h>

#include <string>

#include "end_to_end/viewer.h"
#include "support/byte_writer.h"
#include "support/jpeg_writer.h"

namespace tessel::test {
namespace {

class Mjpeg : public testing::Test {
 protected:
  Mjpeg() { EXPECT_TRUE(Kavra_GetPort(&port_)); }
  ~Mjpeg() override { Kavra_FreePort(port_); }

  void PlayToTheEnd(Viewer& viewer) {
    viewer.Watch(port_);
    EXPECT_TRUE(Kavra_Play(port_, 0));
    EXPECT_TRUE(viewer.ends.WaitFor(1));
    EXPECT_TRUE(Kavra_CloseFile(port_));
  }

  int32_t port_ = -1;
};

TEST_F(Mjpeg, TheWatermarkCallbackReceivesTheDataHiddenInPictures) {
  CodedVideo video = JpegMosaic({{}}, 5);
  const auto hide = [&](int frame, const char* name, const char* text) {
    video.units[frame].bytes = JpegHiding({}, ByteWriter().Text(name).L16(5).Text(text).bytes);
  };
  hide(0, "ZWMI", "first");
  hide(2, "XWMI", "wrong");
  hide(3, "NWMI", "other");
  const Clip clip = MakeClip(Container::kProgramStream, video);
  Viewer viewer(clip);
  Recorder<std::string> marks;
  const auto on_watermark = [](int32_t, const _KAVRA_WATERMARK_INFO_* info, void* user) {
    const std::string text(info->data, info->data + info->size);
    static_cast<Recorder<std::string>*>(user)->Add(text + std::to_string(info->frame_number));
  };
  ASSERT_TRUE(Kavra_OpenFile(port_, clip.file.c_str()));
  EXPECT_TRUE(Kavra_SetCheckWatermarkCallBack(port_, on_watermark, &marks));
  PlayToTheEnd(viewer);
  EXPECT_EQ(marks.Entries(), std::vector<std::string>({"first0", "other3"}));
}

TEST_F(Mjpeg, TablesSentOnceStayValidAfterDamagedPictures) {
  CodedVideo video = JpegMosaic({{}}, 7);
  constexpr int kFirstTable = 20, kBothTables = 2 * 69;  // the tables follow SOI and APP0
  for (CodedVideo::Unit& unit : std::span(video.units).subspan(1)) {
    unit.bytes.erase(unit.bytes.begin() + kFirstTable, unit.bytes.begin() + kFirstTable + kBothTables);
  }
  video.units[2].bytes.resize(video.units[2].bytes.size() - 100);
  video.units[4].bytes[kFirstTable + 4] = 12;  // an unsupported number of bits per sample
  const Clip clip = MakeClip(Container::kProgramStream, video);
  Viewer viewer(clip);
  ASSERT_TRUE(Kavra_OpenFile(port_, clip.file.c_str()));
  PlayToTheEnd(viewer);
  std::vector<int> places;
  for (const Viewer::Picture& picture : viewer.shown.Entries()) places.push_back(picture.place);
  EXPECT_EQ(places, std::vector<int>({0, 1, 3, 5, 6}));
}

}  // namespace
}  // namespace tessel::test
