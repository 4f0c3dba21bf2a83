// What the splitter does beside finding frames: settings, the start of a stream, jumps, clocks.
#include "splitter/mpeg2_splitter_fixture.h"

namespace tessel::test {
namespace {

TEST_F(Mpeg2SplitterTest, JudgesItsSettings) {
  const uint8_t key[16] = {};
  EXPECT_EQ(splitter_.SetSkipType(4, true), TQ_ERR_NOT_SUPPORTED);
  EXPECT_EQ(splitter_.SetSkipType(6, true), TQ_ERR_NOT_SUPPORTED);
  EXPECT_EQ(splitter_.SetDecryptKey(1, 256, key), TQ_ERR_NOT_SUPPORTED);
  EXPECT_EQ(splitter_.SetDecryptKey(1, 128, nullptr), TQ_ERR_PARAM);
  EXPECT_EQ(splitter_.SetDecryptKey(2, 128, key), TQ_ERR_NOT_SUPPORTED);
  EXPECT_EQ(splitter_.SetDecryptKey(0, 0, nullptr), TQ_OK);
  EXPECT_EQ(splitter_.SetVideoTrackCnt(17), TQ_ERR_PARAM);
  EXPECT_EQ(splitter_.SetVehDecodeLevel(0), TQ_ERR_PARAM);
  EXPECT_EQ(splitter_.SetPlayMode(3, 0, 0), TQ_ERR_NOT_SUPPORTED);
  EXPECT_EQ(splitter_.StartPreRecord(0), TQ_ERR_ORDER);
  EXPECT_EQ(splitter_.DeliverFrame(), TQ_OK);

  SourceChunk chunk{.left = 9};
  EXPECT_EQ(splitter_.InputData(nullptr, 4, &chunk), TQ_ERR_PARAM);
  EXPECT_EQ(splitter_.InputData(key, 0, &chunk), TQ_ERR_NEED_DATA);
  EXPECT_EQ(chunk.left, 0u);
  EXPECT_EQ(splitter_.InputData(key, 3, &chunk), TQ_ERR_NEED_DATA);
  EXPECT_EQ(chunk.left, 3u);
}

TEST_F(Mpeg2SplitterTest, StartsWithAKeyFrame) {
  // The map comes with the first key frame; here it is known from before.
  Video(kFrameI, 0);
  Play();
  splitter_.ResetParser();
  splitter_.ClearStreamValues();
  owner_.units.clear();

  Video(kFrameP, 1000);
  Audio(1000);
  Video(kFrameI, 1040);
  Audio(1030);  // belongs to what was not shown
  Audio(1050);
  Video(kFrameP, 1080);
  Play();
  EXPECT_EQ(Stamps(kPinVideo), (Numbers{0, 40}));
  EXPECT_EQ(Stamps(kPinAudio), (Numbers{10}));
}

TEST_F(Mpeg2SplitterTest, LeavesOutWhatIsSkipped) {
  for (const auto& [type, pictures, sounds] : {std::tuple{kSkipVideo, 0u, 2u}, {kSkipAudio, 2u, 0u}}) {
    owner_.units.clear();
    splitter_.SetSkipType(kSkipNothing, true);
    splitter_.SetSkipType(type, true);
    for (uint32_t i = 0; i < 2; ++i) {
      Video(kFrameI, i * 40);
      Audio(i * 40);
    }
    Play();
    EXPECT_EQ(owner_.Of(kPinVideo).size(), pictures);
    EXPECT_EQ(owner_.Of(kPinAudio).size(), sounds);
  }
}

class SoundOnlyTest : public Mpeg2SplitterTest {
 protected:
  SoundOnlyTest() : Mpeg2SplitterTest({.audio_type = 0x90}) {}
};

TEST_F(SoundOnlyTest, PlaysWithoutAKeyFrame) {
  for (uint32_t i = 0; i < 3; ++i) Add(PsMuxKind::kAudio, std::vector<uint8_t>(160, 1), 5000 + i * 20, i == 0);
  Play();
  EXPECT_EQ(Stamps(kPinAudio), (Numbers{0, 20, 40}));
}

TEST_F(Mpeg2SplitterTest, RunsOnWhenTheClockWraps) {
  const uint32_t end = 0xFFFFFFFF / 45;  // 26.5 hours
  for (uint32_t i = 0; i < 4; ++i) {
    Video(i == 0 ? kFrameI : kFrameP, end - 60 + i * 40);
    Audio(end - 60 + i * 40);
  }
  Play();
  const std::vector<uint32_t> stamps = Stamps(kPinVideo);
  ASSERT_EQ(stamps.size(), 4u);
  for (uint32_t i = 0; i < 4; ++i) EXPECT_NEAR(stamps[i], i * 40, 1);
  EXPECT_EQ(Stamps(kPinAudio), stamps);
}

TEST_F(Mpeg2SplitterTest, GivesOneFrameACallWhenAsked) {
  for (uint32_t i = 0; i < 5; ++i) {
    Video(i == 0 ? kFrameI : kFrameP, i * 40);
    Audio(i * 40);
  }
  ParseRequest request{stream_.data(), static_cast<uint32_t>(stream_.size())};
  Numbers stamps;
  ParsedFrame frame;
  while (splitter_.ParseFrame(&request, &frame) == TQ_OK) {
    ASSERT_NE(InfoAs<ParsedFrameInfo>(frame.info), nullptr);
    stamps.push_back(InfoAs<ParsedFrameInfo>(frame.info)->stamp_ms);
    request.data += request.consumed;
    request.length -= request.consumed;
  }
  EXPECT_EQ(stamps, (Numbers{0, 40, 80, 120}));
  request = {.flush = true};
  ASSERT_EQ(splitter_.ParseFrame(&request, &frame), TQ_OK);  // the last one has no end
  EXPECT_EQ(InfoAs<ParsedFrameInfo>(frame.info)->stamp_ms, 160u);
  EXPECT_EQ(splitter_.ParseFrame(&request, &frame), TQ_ERR_NEED_DATA);
}

TEST_F(Mpeg2SplitterTest, CountsFramesOnFromWhereAJumpLed) {
  Video(kFrameI, 0);
  Video(kFrameP, 40);
  Play();
  splitter_.ResetParser();
  splitter_.SetNextFrame(250, 10000);
  Video(kFrameI, 10000);
  Video(kFrameP, 10040);
  Play();
  Numbers numbers;
  for (const DeliveredUnit& unit : owner_.units) numbers.push_back(unit.video.frame_number);
  EXPECT_EQ(numbers, (Numbers{0, 1, 250, 251}));
  EXPECT_EQ(Stamps(kPinVideo), (Numbers{0, 40, 10000, 10040}));
}

// --- codec 1: a P picture and the B pictures behind it are one unit

TEST_F(OwnCodecTest, JoinsPicturesOfAGroup) {
  OwnPicture(kFrameI, 0);
  OwnPicture(kFrameP, 120);
  Audio(40);  // in the middle of a group
  OwnPicture(kFrameB, 40);
  OwnPicture(kFrameB, 80);
  OwnPicture(kFrameP, 240);  // loses its second B picture
  OwnPicture(kFrameB, 160);
  OwnPicture(kFrameI, 280);
  Play();

  const auto units = owner_.Of(kPinVideo);
  ASSERT_EQ(units.size(), 3u);
  EXPECT_EQ(units[0].bytes.size(), 60u);
  EXPECT_EQ(units[1].bytes.size(), 180u);
  EXPECT_EQ(units[1].video.frame_type, kFramePBB);
  EXPECT_EQ(units[1].video.further_pictures, 2u);
  EXPECT_EQ(units[1].video.stamp_ms, 40u);
  EXPECT_EQ(units[2].video.frame_type, kFrameI);
  EXPECT_EQ(owner_.Of(kPinAudio).size(), 1u);
}

// --- streams that refresh in steps: some pictures refer to the last key frame alone

TEST_F(RefreshStreamTest, StartsWithoutAKeyFrame) {
  Refresh(kKey, 0);  // brings the map
  Play();
  splitter_.ResetParser();
  owner_.units.clear();
  for (const uint8_t nal : {kStep, kOnKeyFrame, kStep}) Refresh(nal, 40);
  Play();
  EXPECT_EQ(Nals(), (std::vector<uint8_t>{kOnKeyFrame, kStep}));
}

TEST_F(RefreshStreamTest, BringsTheKeyFrameAgainWhenPlayedBackwards) {
  splitter_.SetPlayMode(4, 0, 0);
  uint32_t stamp = 0;
  for (const uint8_t nal : {kKey, kOnKeyFrame, kStep, kOnKeyFrame}) Refresh(nal, stamp += 40);
  Play();
  EXPECT_EQ(Nals(), (std::vector<uint8_t>{kKey, kKey, kOnKeyFrame, kStep, kKey, kOnKeyFrame}));
}

}  // namespace
}  // namespace tessel::test
