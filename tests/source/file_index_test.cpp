// The way from an index source to the application's callback: everything that it may ask for is there by then.
#include <gtest/gtest.h>

#include "source/file_source.h"
#include "source/splitter_stand_in.h"
#include "support/access_units.h"
#include "support/media_files.h"
#include "support/own_stream.h"
#include "support/recorder.h"

namespace tessel {
namespace {

struct Heard {
  int32_t state;
  bool indexed;
  uint64_t frames;
};
struct Listener {
  CFileSource* source;
  test::Recorder<Heard> heard;
};

void OnIndex(PlayerHandle, int32_t state, void* user) {
  auto* const listener = static_cast<Listener*>(user);
  if (state != 0) return;
  _TQ_MEDIA_INFO_ info;
  listener->source->GetMediaInfo(&info);
  listener->heard.Add(
      {state, listener->source->HasKeyFrameIndex(), info.video[0].last_frame - info.video[0].first_frame + 1});
}

TEST(FileIndex, IsThereWhenTheApplicationHearsOfIt) {
  const auto mp4 = test::MakeFile(test::VideoCommand({}) + "-f mp4 {out}", "mp4");
  const auto ts = test::MakeFile(test::VideoCommand({}) + "-f mpegts {out}", "ts");
  for (const auto& file : {mp4, ts}) {
    test::SplitterStandIn splitter;
    CFileSource source(splitter);
    Listener listener{&source, {}};
    splitter.Callbacks().file_index.Set(&OnIndex, &listener);
    bool opened = false;
    ASSERT_EQ(source.OpenFile(file.c_str(), &opened), TQ_OK) << file;
    source.StartIndex();
    ASSERT_TRUE(listener.heard.WaitFor(1)) << file;
    EXPECT_TRUE(listener.heard.Entries()[0].indexed) << file;
    EXPECT_EQ(listener.heard.Entries()[0].frames, 50u) << file;
  }
}

}  // namespace
}  // namespace tessel
