// Tests SVAC streams in the decoder front end: sizes, layers, and what is lost after a failure.
#include "decoder/front_end_test.h"
#include "support/svac/session.h"
#include "support/svac/writer.h"

namespace tessel::test {
namespace {

using SvacFrontEnd = FrontEndTest<kCodecSvac>;

const SvacFormat kOneLayer{.width_in_mbs = 6}, kTwoLayers{.width_in_mbs = 3, .height_in_mbs = 2, .layers = true};

CodedVideo TwoGroups(const SvacFormat& format) { return MakeSvacVideo({.format = format, .key_distance = 3}); }

TEST_F(SvacFrontEnd, FollowsChangesOfLayersFieldsAndSize) {
  for (const SvacFormat& format : {kOneLayer, kTwoLayers, {.width_in_mbs = 6, .fields = true}, {.width_in_mbs = 7}}) {
    CodedVideo video = TwoGroups(format);
    video.interlaced = !format.fields;  // wrong on purpose: the stream itself must decide
    Pump(video);
    ASSERT_FALSE(owner_.shown.empty());
    EXPECT_EQ(owner_.shown[0].record.interleaved_fields, format.fields);
    EXPECT_TRUE(Shown() == video.shown);
  }
}

TEST_F(SvacFrontEnd, CropsThePaddingOfCommonHeights) {
  for (const auto& [height_in_mbs, lines] : {std::pair{68, 1080}, {46, 720}}) {
    const CodedVideo video = MakeSvacVideo({.format = {6, height_in_mbs, true}, .pictures = 1});
    Pump(video);
    ByteWriter expected;
    const size_t plane = 96 * video.height, shown = 96 * lines;
    const ByteSpan whole = video.shown[0];
    expected.Add(whole.first(shown)).Add(whole.subspan(plane, shown / 4)).Add(whole.subspan(plane * 5 / 4, shown / 4));
    EXPECT_TRUE(Shown() == Pictures{expected.bytes}) << lines;
  }
}

TEST_F(SvacFrontEnd, AKeyFrameWithoutParameterSetsUsesThoseOfASkippedOne) {
  CodedVideo video = TwoGroups(kOneLayer);
  Bytes& second_key = video.units[3].bytes;
  second_key.erase(second_key.begin(), second_key.begin() + std::ssize(SvacParameterSets(kOneLayer)));
  owner_.SetDecodeFlags(0);
  Pump(video, 0, 3);
  owner_.SetDecodeFlags(kDecodeVideo);
  Pump(video, 3);
  EXPECT_TRUE(Shown() == Pictures(video.shown.begin() + 3, video.shown.end()));
}

// Unit 0 is a key frame, so its whole group is lost. Unit 4 loses only its own picture.
TEST_F(SvacFrontEnd, AUnitWithOnlyABaseLayerIsTreatedAsDamaged) {
  SvacScript script = MakeSvacScript({.format = kTwoLayers, .key_distance = 3});
  for (SvacPictureScript& picture : script.pictures) picture.slices.pop_back();
  CodedVideo video = TwoGroups(kTwoLayers);
  for (const size_t i : {0, 4}) video.units[i].bytes = WriteSvac(script)[i];
  Pump(video);
  const Pictures shown = Shown();
  ASSERT_EQ(shown.size(), 2u);
  EXPECT_TRUE(shown[0] == video.shown[3]);
}

}  // namespace
}  // namespace tessel::test
