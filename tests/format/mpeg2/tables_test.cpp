#include "format/mpeg2/tables.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <sstream>

#include "support/damage.h"
#include "support/media_files.h"
#include "support/program_stream.h"

namespace tessel {
namespace {

using Bytes = std::vector<uint8_t>;
using test::ByteWriter;

std::string TransportFile() {
  return test::MakeFile(
      "ffmpeg -nostdin -y -v error -f lavfi -i testsrc2=size=176x144:rate=25 -f lavfi -i sine=1000:sample_rate=8000 "
      "-frames:v 30 -shortest -c:v libx264 -threads 1 -pix_fmt yuv420p -g 10 -c:a aac -f mpegts {out}",
      "ts");
}

// Reads a transport stream with the functions under test.
struct TransportStream {
  std::map<uint16_t, uint8_t> types;                 // PID to stream_type
  std::map<uint16_t, std::vector<uint64_t>> stamps;  // in 45 kHz ticks
  std::map<uint16_t, Bytes> payloads;

  void Read(ByteSpan bytes) {
    uint16_t map_pid = 0;
    for (size_t at = 0; at < bytes.size();) {
      TsPacket packet;
      const ResultCode result = ReadTsPacket(bytes.subspan(at), &packet);
      if (result == TQ_ERR_NEED_DATA) return;
      at += result == TQ_OK ? kTsPacketSize : 1;
      if (result != TQ_OK) continue;
      if (packet.pid == 0) {
        ProgramTable table;
        if (ReadProgramTable(SectionOf(packet), &table) == TQ_OK && !table.empty()) {
          map_pid = table[0].map_pid;
        }
      } else if (packet.pid == map_pid) {
        StreamMap map;
        ReadTransportStreamMap(SectionOf(packet), &map);
        for (const StreamEntry& stream : map.streams) types[stream.id] = stream.type;
      } else if (types.contains(packet.pid)) {
        ByteSpan payload = packet.payload;
        PesHeader header;
        if (packet.unit_start && ReadPesHeader(payload, &header) == TQ_OK) {
          if (header.stamp) stamps[packet.pid].push_back(*header.stamp);
          payload = payload.subspan(header.header_size);
        }
        payloads[packet.pid].insert(payloads[packet.pid].end(), payload.begin(), payload.end());
      }
    }
  }
};

TEST(TransportStreams, ContainTheTablesStampsAndPayloadsThatFfmpegWrote) {
  const std::string file = TransportFile();
  TransportStream stream;
  stream.Read(test::ReadAll(file));
  EXPECT_EQ((std::map<uint16_t, uint8_t>{{0x100, 0x1B}, {0x101, 0x0F}}), stream.types);

  std::vector<uint64_t> expected;
  std::istringstream listed(test::Output(
      "ffprobe -v error -select_streams v -show_entries packet=pts -of default=nw=1:nk=1 " + test::Quoted(file)));
  for (uint64_t stamp; listed >> stamp;) expected.push_back(stamp / 2);
  EXPECT_EQ(30u, expected.size());
  EXPECT_EQ(expected, stream.stamps[0x100]);

  const Bytes video = test::ReadAll(
      test::MakeFile("ffmpeg -nostdin -y -v error -i " + test::Quoted(file) + " -c:v copy -an -f h264 {out}", "h264"));
  EXPECT_TRUE(video == stream.payloads[0x100]);
}

TEST(TransportStreams, MayContainDamagedPackets) {
  struct Case {
    const char* name;
    Bytes start;  // the rest of the packet is zeros
    ResultCode result;
    size_t payload;
  };
  const Case cases[] = {
      {"no sync byte", {0x46, 0, 1, 0x10}, TQ_ERR_DECODE, 0},
      {"payload only", {0x47, 0, 1, 0x10}, TQ_OK, 184},
      {"adaptation only", {0x47, 0, 1, 0x20, 183}, TQ_OK, 0},
      {"adaptation up to the end", {0x47, 0, 1, 0x30, 183}, TQ_OK, 0},
      {"adaptation past the end", {0x47, 0, 1, 0x30, 184}, TQ_ERR_DECODE, 0},
      {"clock in a field that is too short", {0x47, 0, 1, 0x30, 6, 0x10, 1, 2, 3, 4}, TQ_OK, 177},
  };
  for (Case c : cases) {
    c.start.resize(kTsPacketSize);
    TsPacket packet;
    EXPECT_EQ(c.result, ReadTsPacket(c.start, &packet)) << c.name;
    EXPECT_EQ(c.payload, packet.payload.size()) << c.name;
    EXPECT_FALSE(packet.clock) << c.name;
  }
  TsPacket packet;
  Bytes whole = cases[1].start;
  whole.resize(kTsPacketSize);
  for (const size_t size : {0, 3, 187}) {
    EXPECT_EQ(TQ_ERR_NEED_DATA, ReadTsPacket(ByteSpan(whole).first(size), &packet)) << size;
  }
  const Bytes pointer_past_the_end = {9, 0, 0};
  packet.unit_start = true;
  packet.payload = pointer_past_the_end;
  EXPECT_TRUE(SectionOf(packet).empty());
}

TEST(PesHeaders, HaveAStampOnlyIfItFits) {
  struct Case {
    const char* name;
    Bytes bytes;
    ResultCode result;
    std::optional<uint32_t> stamp;
  };
  const Bytes stamp = {0x29, 0x8D, 0x15, 0xCF, 0x11};  // 0x1'2345'6788
  const auto packet = [&](uint32_t size, uint32_t flags, uint32_t header) {
    return ByteWriter().U32(0x000001E0).U16(size).U8(0x80).U8(flags).U8(header).Add(stamp).Fill(20, 0xFF).bytes;
  };
  const Case cases[] = {
      {"with stamp", packet(0, 0x80, 5), TQ_OK, 0x91A2B3C4},
      {"flag, but no room for the stamp", packet(0, 0x80, 4), TQ_OK, {}},
      {"no flag", packet(0, 0, 5), TQ_OK, {}},
      {"header longer than the packet", packet(7, 0x80, 5), TQ_ERR_DECODE, {}},
      {"header longer than the data", packet(0, 0x80, 100), TQ_ERR_NEED_DATA, {}},
  };
  for (const Case& c : cases) {
    PesHeader header;
    EXPECT_EQ(c.result, ReadPesHeader(c.bytes, &header)) << c.name;
    EXPECT_EQ(c.stamp, header.stamp) << c.name;
  }
}

TEST(ProgramStreams, ContainMapsPacksAndDescriptorsAsWritten) {
  test::ProgramStream stream({.audio_type = 0x91, .our_device = true, .width = 1280, .height = 720, .rate = 12});
  const Bytes frame(12000, 0x55);
  for (uint32_t i = 0; i < 14; ++i) stream.Video(frame, i % 13 == 0, 0x1FFFFFF00 + i * 7500);

  DescriptorGlobalInfo global;
  DescriptorTrackInfo track;
  std::vector<uint32_t> numbers, clocks, stamps;
  std::vector<int> marks;
  size_t payload = 0;
  ByteSpan rest = stream.bytes();
  while (!rest.empty()) {
    ASSERT_EQ(0u, FindPsStartCode(rest));
    size_t size = 6u + LoadBe16(&rest[4]);
    PackHeader pack;
    StreamMap map;
    PesHeader header;
    if (ReadPackHeader(rest, &pack) == TQ_OK) {
      size = pack.size;
      numbers.push_back(pack.frame_number.value());
      clocks.push_back(pack.clock);
    } else if (ReadProgramStreamMap(rest, &map) == TQ_OK) {
      ASSERT_EQ(2u, map.streams.size());
      EXPECT_EQ(0x1B, map.streams[0].type);
      EXPECT_EQ(0xC0, map.streams[1].id);
      EXPECT_TRUE(ReadDeviceDescriptors(map.descriptors, &global, nullptr));
      for (const StreamEntry& entry : map.streams) {
        EXPECT_TRUE(ReadDeviceDescriptors(entry.descriptors, &global, &track));
      }
    } else {
      ASSERT_EQ(TQ_OK, ReadPesHeader(rest, &header));
      if (header.stamp) stamps.push_back(*header.stamp);
      marks.push_back(header.marks);
      payload += header.packet_size - header.header_size;
    }
    rest = rest.subspan(size);
  }
  EXPECT_EQ(14 * frame.size(), payload);
  EXPECT_EQ(13u, numbers.back());
  EXPECT_EQ(static_cast<uint32_t>((0x1FFFFFF00 + 13 * 7500) / 2), clocks.back());
  EXPECT_EQ(clocks, stamps);  // both wrap around at the same time
  EXPECT_THAT(std::vector<int>(marks.begin(), marks.begin() + 3),
              testing::ElementsAre(kMarkFrameStart, 0, kMarkFrameEnd | kMarkLastPiece));
  EXPECT_EQ((_TQ_SYSTEM_TIME_{2024, 5, 0, 17, 10, 20, 31, 83}), global.time);  // 13/12 s after the first frame
  EXPECT_EQ(480u, global.time_zone_minutes);
  EXPECT_EQ(0xABABABABu, global.stream_id[3]);
  EXPECT_EQ(0u, global.stream_flags);
  EXPECT_EQ(1280u, track.width);
  EXPECT_EQ(720u, track.height);
  EXPECT_EQ(12.0f, track.frame_rate);
  EXPECT_EQ(8000u, track.sample_rate);
  EXPECT_EQ(64000u, track.bit_rate);
  EXPECT_EQ(1u, track.channels);
}

TEST(ProgramStreams, MayPadTheirMapWithZeros) {
  StreamMap map;
  ByteWriter program;
  program.U32(0x000001BC).U16(22).U16(0xE0FF).U16(0).U16(12).U16(0x1BE0).U16(0).Fill(8, 0).U32(0x12345678);
  ASSERT_EQ(TQ_OK, ReadProgramStreamMap(program.bytes, &map));
  EXPECT_EQ(0x1B, map.streams[0].type);
}

TEST(Descriptors, AreIgnoredOrCorrectedIfInvalid) {
  const auto video = [](uint32_t period) {
    return ByteWriter().Fill(4, 0).U16(640).U16(480).U8(0x08).U8(1).U8(0xFF).U24(period << 1).bytes;
  };
  const auto time = [](const char* mark, uint32_t version) {
    return ByteWriter().Text(mark).U16(version).Fill(10, 0xFF).bytes;
  };
  DescriptorGlobalInfo global;
  DescriptorTrackInfo track;
  const auto read = [&](uint8_t tag, const Bytes& body) { ReadDeviceDescriptor(tag, body, &global, &track, &track); };
  read(0x42, video(3600));
  EXPECT_EQ(0u, track.width);
  read(0x41, ByteWriter().Text("XX").Fill(16, 1).bytes);
  EXPECT_FALSE(global.our_device);
  read(0x40, time("XX", 2));
  EXPECT_TRUE(global.our_device);
  EXPECT_EQ(1023, global.time.milliseconds);
  read(0x42, video(100));
  EXPECT_EQ(25.0f, track.frame_rate);  // the default, because the period is invalid
  EXPECT_EQ(0u, global.stream_flags);
  read(0x40, time("ZO", 2));
  read(0x42, video(7200));
  EXPECT_EQ(7u, global.stream_flags);
  EXPECT_EQ(25.0f, track.frame_rate);  // streams with these flags keep their highest rate
  read(0x40, ByteWriter().Text("ZO").Fill(12, 0).bytes);
  EXPECT_EQ(_TQ_SYSTEM_TIME_(), global.time);  // an unknown date, not one in the year 2000
  read(0x42, Bytes(13, 0));
  EXPECT_EQ(640u, track.width);
  EXPECT_FALSE(ReadDeviceDescriptors(Bytes{0x40, 14, 0}, &global, &track));
}

TEST(ProgramStreams, AreSafeToReadWhenDamaged) {
  test::ProgramStream stream({.audio_type = 0x91, .our_device = true});
  for (int i = 0; i < 4; ++i) stream.Video(Bytes(40, 0x55), true, 0);
  EXPECT_EQ("", test::TryDamaged(stream.bytes(),
                                 [](ByteSpan rest) {
                                   DescriptorGlobalInfo global;
                                   DescriptorTrackInfo track;
                                   while (!rest.empty()) {
                                     PackHeader pack;
                                     StreamMap map;
                                     PesHeader header;
                                     ReadPackHeader(rest, &pack);
                                     ReadPesHeader(rest, &header);
                                     ReadProgramStreamMap(rest, &map);
                                     ReadDeviceDescriptors(map.descriptors, &global, &track);
                                     for (const StreamEntry& s : map.streams) {
                                       ReadDeviceDescriptors(s.descriptors, &global, &track);
                                     }
                                     rest = rest.subspan(1);
                                     rest = rest.subspan(FindPsStartCode(rest));
                                   }
                                 },
                                 {.seconds = 0.5}));
}

TEST(TransportStreams, AreSafeToReadWhenDamaged) {
  const Bytes stream = test::ReadAll(TransportFile());
  EXPECT_EQ("", test::TryDamaged(ByteSpan(stream).first(20 * kTsPacketSize),
                                 [](ByteSpan bytes) { TransportStream().Read(bytes); }, {.seconds = 0.5}));
}

}  // namespace
}  // namespace tessel
