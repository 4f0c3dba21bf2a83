// Checks that RTP streams sent by ffmpeg yield the frames that ffmpeg reads.
#include "splitter/rtp/rtp_splitter.h"

#include <gtest/gtest.h>

#include "splitter/rtp/rtp_stream.h"
#include "splitter/splitter_tester.h"
#include "support/ffmpeg_packets.h"

namespace tessel::test {
namespace {

struct VideoCase {
  const char* name;
  const char* encoder;  // with its options
  CodecId codec;
  const char* sending;
};
const VideoCase kVideoCases[] = {
    {"H264", "libx264 -bf 0", kCodecH264, "-payload_type 96"},
    {"H264WithBFrames", "libx264 -bf 2", kCodecH264, "-payload_type 96"},
    {"H264InSlices", "libx264 -slices 4 -g 1", kCodecH264, "-payload_type 96"},
    {"H264OneUnitPerPacket", "libx264 -bf 0 -slice-max-size 1300", kCodecH264, "-payload_type 96 -rtpflags h264_mode0"},
    {"H265", "libx265 -x265-params log-level=1", kCodecH265, "-payload_type 96"},
    {"H265AllIntra", "libx265 -x265-params log-level=1:keyint=1", kCodecH265, "-payload_type 96"},
    {"H265WithoutBFrames", "libx265 -x265-params log-level=1:bframes=0", kCodecH265, "-payload_type 96"},
    {"Mpeg2", "mpeg2video -bf 2", kCodecMpeg2, "-payload_type 32"},
    {"Mpeg4", "mpeg4 -bf 0", kCodecMpeg4, "-payload_type 96"},
};
void PrintTo(const VideoCase& c, std::ostream* out) { *out << c.name; }

class RtpVideoTest : public testing::TestWithParam<VideoCase> {};

TEST_P(RtpVideoTest, ReturnsTheFramesThatFfmpegReads) {
  const VideoCase& c = GetParam();
  const auto file = MakeFile(
      std::string("ffmpeg -nostdin -y -v error -f lavfi -i testsrc2=size=352x288:rate=25 -t 2 -pix_fmt yuv420p "
                  "-threads 1 -g 25 -c:v ") +
          c.encoder + " -f mpegts {out}",
      "ts");
  const std::vector<FfmpegPacket> video = FfmpegPackets(file, "v:0");
  const std::vector<uint8_t> stream = Blocks(c.codec, 0, FfmpegRtp(file, std::string("-c copy ") + c.sending));
  const bool in_units = c.codec == kCodecH264 || c.codec == kCodecH265;
  ASSERT_GT(video.size(), 40u);

  for (const size_t chunk : {size_t{1}, kRandomChunks, stream.size()}) {
    SCOPED_TRACE(chunk);
    UnitCollector owner;
    CRTPSplitter splitter(owner, 0);
    Feed(&splitter, stream, chunk);
    const auto frames = owner.Of(kPinVideo);
    ASSERT_EQ(frames.size(), video.size());
    for (size_t i = 0; i < frames.size(); ++i) {
      SCOPED_TRACE(i);
      if (in_units) {
        EXPECT_EQ(WithLongStartCodes(frames[i].Payload()), WithLongStartCodes(video[i].bytes));
      } else {
        EXPECT_TRUE(std::ranges::equal(frames[i].Payload(), video[i].bytes));
      }
      EXPECT_EQ(frames[i].codec, c.codec);
      EXPECT_NEAR(frames[i].video.stamp_ms, (video[i].stamp - video[0].stamp) / 90, 1);
      EXPECT_EQ(frames[i].video.frame_number, i);
      EXPECT_EQ(frames[i].video.frame_type == kFrameI, video[i].key);
      EXPECT_EQ(frames[i].video.width, 352u);
      EXPECT_EQ(frames[i].video.height, 288u);
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Sent, RtpVideoTest, testing::ValuesIn(kVideoCases),
                         [](const auto& info) { return info.param.name; });

// RTP omits the headers of JPEG pictures. With the headers that the splitter writes, the pictures must be the same.
TEST(RtpJpeg, ReturnsThePicturesSent) {
  const auto file = MakeFile(
      "ffmpeg -nostdin -y -v error -f lavfi -i testsrc2=size=352x288:rate=25 -t 1 -c:v mjpeg -huffman default -q:v 3 "
      "-pix_fmt yuvj420p -f mjpeg {out}",
      "mjpeg");
  const std::vector<uint8_t> stream = Blocks(kCodecMjpeg, 0, FfmpegRtp(file, "-c copy -payload_type 26"));
  UnitCollector owner;
  CRTPSplitter splitter(owner, 0);
  Feed(&splitter, stream, kRandomChunks);
  ByteWriter pictures;
  for (const DeliveredUnit& unit : owner.units) pictures.Add(unit.Payload());
  const auto received = StreamFolder() / "received.mjpeg";
  WriteAll(received, pictures.bytes);
  const auto decoded = [](const std::filesystem::path& from) {
    return Output("ffmpeg -nostdin -v error -f mjpeg -i " + Quoted(from) + " -f framehash - | grep -v '^#'");
  };
  EXPECT_EQ(owner.units.size(), 25u);
  EXPECT_EQ(decoded(received), decoded(file));
}

struct AudioCase {
  const char* name;
  const char* encoder;  // with the options for the file
  const char* format;   // the ffmpeg format whose frames look like those of the splitter
  CodecId codec;
  uint32_t sample_rate;
  const char* sending;
};
const AudioCase kAudioCases[] = {
    {"G711A", "-c:a pcm_alaw -ar 8000 -f wav", "alaw", kCodecG711A, 8000, "-payload_type 8"},
    {"G711Mu", "-c:a pcm_mulaw -ar 8000 -f wav", "mulaw", kCodecG711Mu, 8000, "-payload_type 0"},
    {"Aac", "-c:a aac -ar 44100 -f mp4", "adts", kCodecAac, 44100, "-payload_type 104"},
    {"AacOneFramePerPacket", "-c:a aac -ar 16000 -f mp4", "adts", kCodecAac, 16000, "-payload_type 104 -max_delay 0"},
    {"AacInPieces", "-c:a aac -ar 48000 -b:a 576k -f mp4", "adts", kCodecAac, 48000,
     "-payload_type 104 -packetsize 200"},
    {"MpegAudio", "-c:a mp2 -ar 48000 -f mp2", "mp2", kCodecMpegAudio, 48000, "-payload_type 14"},
};
void PrintTo(const AudioCase& c, std::ostream* out) { *out << c.name; }

class RtpAudioTest : public testing::TestWithParam<AudioCase> {};

TEST_P(RtpAudioTest, ReturnsTheFramesThatFfmpegReads) {
  const AudioCase& c = GetParam();
  const auto file = MakeFile(
      std::string("ffmpeg -nostdin -y -v error -f lavfi -i anoisesrc=d=3:a=0.5:seed=1 ") + c.encoder + " {out}",
      "sound");
  std::vector<uint8_t> sound = ReadAll(
      MakeFile("ffmpeg -nostdin -y -v error -i " + Quoted(file) + " -c copy -f " + c.format + " {out}", c.format));
  const std::vector<uint8_t> stream =
      Blocks(0, c.codec, FfmpegRtp(file, std::string("-c copy ") + c.sending), c.sample_rate);
  for (const size_t chunk : {size_t{1}, kRandomChunks, stream.size()}) {
    UnitCollector owner;
    CRTPSplitter splitter(owner, 0);
    Feed(&splitter, stream, chunk);
    splitter.EndOfData();
    std::vector<uint8_t> heard;
    for (const DeliveredUnit& unit : owner.units) {
      EXPECT_EQ(unit.codec, c.codec);
      EXPECT_EQ(unit.audio.sample_rate, c.sample_rate);
      heard.insert(heard.end(), unit.bytes.begin(), unit.bytes.end());
    }
    ASSERT_GT(owner.units.size(), 10u);
    EXPECT_NEAR(owner.units.back().audio.stamp_ms, 3000, 300);
    // ffmpeg marks the headers of AAC frames as MPEG-4, while we mark them as MPEG-2.
    for (size_t at = 0; c.codec == kCodecAac && at + 7 < heard.size();) {
      heard[at + 1] &= 0xF7;
      at += (heard[at + 3] & 3) << 11 | heard[at + 4] << 3 | heard[at + 5] >> 5;
    }
    // ffmpeg's sender holds back the last frames for a packet that it never sends.
    ASSERT_GT(heard.size() + 1500, sound.size());
    EXPECT_TRUE(std::ranges::equal(heard, ByteSpan(sound).first(heard.size())));
  }
}

INSTANTIATE_TEST_SUITE_P(Sent, RtpAudioTest, testing::ValuesIn(kAudioCases),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace tessel::test
