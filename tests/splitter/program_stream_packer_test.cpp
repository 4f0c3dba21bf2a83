#include "splitter/mpeg2/program_stream_packer.h"

#include <gtest/gtest.h>

#include "core/media/ts_tables.h"
#include "support/program_stream.h"

namespace tessel::test {
namespace {

// The parts of a stream by their start codes and lengths.
std::vector<ByteSpan> Units(ByteSpan stream) {
  std::vector<ByteSpan> units;
  while (stream.size() >= 6) {
    const size_t size = stream[3] == 0xBA ? 14u + (stream[13] & 7) : 6u + LoadBe16(&stream[4]);
    if (size > stream.size()) break;
    units.push_back(stream.first(size));
    stream = stream.subspan(size);
  }
  EXPECT_TRUE(stream.empty());
  return units;
}

PsMuxFrame KeyFrame(ByteSpan data) {
  PsMuxFrame frame;
  frame.kind = PsMuxKind::kVideoKey;
  frame.system_header = true;
  frame.clock_45k = frame.stamp_45k = 0x87654321;
  frame.frame_number = 77;
  frame.mark = kMakerMark;
  frame.time = {2024, 12, 0, 31, 23, 59, 58, 999};
  frame.data = data;
  return frame;
}

TEST(ProgramStreamPacker, CutsFramesIntoMarkedPackets) {
  const std::vector<uint8_t> data(20000, 0x33);
  ProgramStreamPacker packer;
  ASSERT_EQ(packer.SetParam({.largest_packet = 5120, .video_type = 0x1B}), TQ_OK);
  std::vector<uint8_t> stream;
  packer.PackFrame(KeyFrame(data), &stream);

  const std::vector<ByteSpan> units = Units(stream);
  ASSERT_EQ(units.size(), 7u);
  PackHeader pack;
  ASSERT_EQ(ReadPackHeader(units[0], &pack), TQ_OK);
  EXPECT_EQ(pack.clock, 0x87654321);
  EXPECT_EQ(pack.frame_number, 77u);
  EXPECT_EQ(units[1][3], 0xBB);
  EXPECT_EQ(units[2][3], 0xBC);
  const size_t sizes[] = {5108, 5108, 5108, 4728};
  const uint8_t marks[] = {kMarkFrameStart, 0, 0, kMarkFrameEnd | kMarkLastPiece};
  size_t payload = 0;
  for (size_t i = 0; i < 4; ++i) {
    PesHeader header;
    ASSERT_EQ(ReadPesHeader(units[3 + i], &header), TQ_OK);
    EXPECT_EQ(header.packet_size, sizes[i]);
    EXPECT_EQ(header.marks, marks[i]);
    EXPECT_EQ(header.stamp, i == 0 ? std::optional(0x87654321u) : std::nullopt);
    payload += header.packet_size - header.header_size;
  }
  EXPECT_EQ(payload, data.size());

  EXPECT_EQ(packer.SetParam({.largest_packet = 100, .video_type = 0x1B}), TQ_ERR_PARAM);
  ASSERT_EQ(packer.SetParam({.largest_packet = 70000, .video_type = 0x1B}), TQ_OK);
  stream.clear();
  packer.PackFrame(KeyFrame(std::vector<uint8_t>(100000)), &stream);
  EXPECT_EQ(Units(stream)[3].size(), 65484u);
}

TEST(ProgramStreamPacker, DescribesItsStreams) {
  PsMuxParam param{.video_type = 0x1B, .audio_type = 0x90, .private_type = 0xBD, .descriptors = 0x3F};
  param.stream_id = {1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 4, 0, 0, 0};
  param.video.width = 1920;
  param.video.height = 1080;
  param.video.interlaced = true;
  param.video.b_pictures = 2;
  param.video.frame_period_90k = 3000;
  param.region = {10, 20, 1900, 1000};
  param.audio = {.channels = 2, .sample_rate = 48000, .bit_rate = 128000};
  ProgramStreamPacker packer;
  ASSERT_EQ(packer.SetParam(param), TQ_OK);

  const std::vector<uint8_t> data(10);
  for (int version = 0; version < 33; ++version) {
    std::vector<uint8_t> stream;
    packer.PackFrame(KeyFrame(data), &stream);
    const ByteSpan bytes = Units(stream)[2];
    EXPECT_EQ(bytes[6], 0xE0 | version % 32);
    EXPECT_EQ(MpegCrc(bytes), 0u);  // over the sum too

    StreamMap map;
    ASSERT_EQ(ReadProgramStreamMap(bytes, &map), TQ_OK);
    ASSERT_EQ(map.streams.size(), 3u);
    DescriptorGlobalInfo global;
    DescriptorTrackInfo video, audio;
    EXPECT_TRUE(ReadMakerDescriptors(map.descriptors, &global, nullptr));
    EXPECT_TRUE(ReadMakerDescriptors(map.streams[0].descriptors, &global, &video));
    EXPECT_TRUE(ReadMakerDescriptors(map.streams[1].descriptors, &global, &audio));
    EXPECT_EQ(global.time, (_TQ_SYSTEM_TIME_{2024, 12, 0, 31, 23, 59, 58, 999}));
    EXPECT_EQ(global.stream_id[3], 4u);
    EXPECT_EQ(video.width, 1920u);
    EXPECT_EQ(video.height, 1080u);
    EXPECT_TRUE(video.interlaced);
    EXPECT_EQ(video.b_frames, 2u);
    EXPECT_EQ(video.frame_rate, 30);
    EXPECT_EQ(video.region[2], 1900u);
    EXPECT_EQ(audio.channels, 2u);
    EXPECT_EQ(audio.sample_rate, 48000u);
    EXPECT_EQ(audio.bit_rate, 128000u);
  }
}

// Long private data repeats its own header in every packet, with the length there and the number of the piece.
TEST(ProgramStreamPacker, NumbersThePiecesOfPrivateData) {
  std::vector<uint8_t> data(301, 0x44);
  data[0] = data[1] = 1;
  ProgramStreamPacker packer;
  ASSERT_EQ(packer.SetParam({.largest_packet = 128}), TQ_OK);
  PsMuxFrame frame;
  frame.kind = PsMuxKind::kPrivate;
  frame.data = data;
  std::vector<uint8_t> stream, joined(data.begin(), data.begin() + 12);
  packer.PackFrame(frame, &stream);

  uint8_t index = 0;
  for (const ByteSpan unit : Units(stream)) {
    PesHeader header;
    ASSERT_EQ(ReadPesHeader(unit, &header), TQ_OK);
    const ByteSpan packet = unit.subspan(header.header_size);
    EXPECT_EQ(LoadBe16(packet.data()), 0x0101);
    EXPECT_EQ(packet[7], 301 / 116 + 1);
    EXPECT_EQ(packet[8], index++);
    EXPECT_EQ(4 + 4u * LoadBe16(&packet[2]), packet.size() / 4 * 4);
    joined.insert(joined.end(), packet.begin() + 12, packet.end());
  }
  EXPECT_GT(index, 2);
  EXPECT_EQ(joined, data);
}

}  // namespace
}  // namespace tessel::test
