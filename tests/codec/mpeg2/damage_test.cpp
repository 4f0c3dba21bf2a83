// Tests that damaged streams never crash or hang the decoder, and that pictures are intact again from the next key
// frame on. For a long run, set TESSEL_DAMAGE_SECONDS and use a sanitizer.
#include "support/damage.h"

#include "codec/mpeg2/mpeg2_harness.h"

namespace tessel::test::mpeg2 {
namespace {

struct Case {
  const char* name;
  CodedVideo (*make)();
};
const Case kCases[] = {
    {"Progressive", [] { return Encoded(64, 48, "-intra_vlc 1 -ps 30"); }},
    {"Interlaced", [] { return Encoded(70, 42, "-vf scroll=h=0.03:v=0.05,tinterlace=4 -flags +ildct+ilme"); }},
    {"DualPrimeFields", [] { return DualPrimeFields(); }},
    {"FieldsWithB", [] { return FieldsWithB(); }},
};

class Mpeg2Damage : public testing::TestWithParam<Case> {
 protected:
  bool Recovers() {
    return decoder_.DecodesCorrectly(video_, video_.units[0]) && decoder_.DecodesCorrectly(video_, video_.units[1]);
  }

  const CodedVideo video_ = GetParam().make();
  Decoder decoder_{video_};
};

TEST_P(Mpeg2Damage, ChangedBytes) {
  // The key frame is at the end, because most damage is near the start and should hit predicted pictures too.
  const Bytes stream = video_.units[1].bytes + video_.units[2].bytes + video_.units[0].bytes;
  const auto decode = [&](ByteSpan bytes) {
    decoder_.Decode(bytes);
    EXPECT_TRUE(Recovers());
  };
  EXPECT_EQ(TryDamaged(stream, decode, {.seconds = 0.5}), "");
}

TEST_P(Mpeg2Damage, TruncatedStreams) {
  const Bytes stream = video_.units[2].bytes + video_.units[0].bytes;
  for (size_t size = 1; size < std::min<size_t>(stream.size(), 2000); ++size) {
    decoder_.Decode({stream.data(), size});
    ASSERT_TRUE(size % 16 != 0 || Recovers()) << size;
  }
}

INSTANTIATE_TEST_SUITE_P(Streams, Mpeg2Damage, testing::ValuesIn(kCases),
                         [](const auto& row) { return row.param.name; });

}  // namespace
}  // namespace tessel::test::mpeg2
