// Packets from untrusted senders must not cause crashes, hangs or unlimited use of memory.
#include <gtest/gtest.h>

#include "splitter/private_data.h"
#include "splitter/rtp/rtp_splitter.h"
#include "splitter/rtp/rtp_stream.h"
#include "splitter/splitter_tester.h"
#include "support/damage.h"
#include "support/jpeg_writer.h"
#include "support/rtp_packets.h"

namespace tessel::test {
namespace {

struct Case {
  const char* name;
  CodecId video;
  uint8_t video_type;
  CodecId audio;
  uint8_t audio_type;
  std::vector<uint8_t> payload;  // of the first packet of each frame; the others contain pictures
};
const Case kCases[] = {
    {"H264", kCodecH264, 96, kCodecAac, 104, {24, 0, 4, 0x67, 1, 2, 3, 0, 2, 0x65, 0x88}},
    {"H265", kCodecH265, 96, kCodecG711A, 8, {96, 1, 0, 3, 0x40, 1, 2, 0, 3, 0x26, 1, 0xAF}},
    {"Jpeg", kCodecMjpeg, 26, kCodecMpegAudio, 14, {0, 0, 0, 0, 1, 255, 22, 18, 0, 0, 0, 64}},
    {"Mpeg2", kCodecMpeg2, 32, kCodecG726, 103, {4, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0xB3}},
    {"Mpeg4", kCodecMpeg4, 96, kCodecPcm, 11, {0, 0, 1, 0x20, 0, 0, 0, 1, 0xB6, 0x10}},
    {"Svac", kCodecSvac, 99, kCodecG7221, 98, {0x5C, 1, 2, 3}},
};
void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

class RtpDamageTest : public testing::TestWithParam<Case> {};

// Splits damaged bytes into packets. The lengths before the packets are intact, because our own source writes them.
std::vector<uint8_t> InBlocks(const Case& c, ByteSpan bytes, const std::vector<size_t>& sizes) {
  Packets packets;
  for (const size_t size : sizes) {
    const ByteSpan packet = bytes.first(std::min(size, bytes.size()));
    bytes = bytes.subspan(packet.size());
    packets.emplace_back(packet.begin(), packet.end());
  }
  return Blocks(c.video, c.audio, packets);
}

TEST_P(RtpDamageTest, SurvivesAnything) {
  const Case& c = GetParam();
  RtpTrack video(c.video, c.video_type, 150), audio(c.audio, c.audio_type, 150), private_data(kCodecPrivate, 112);
  ByteWriter good;
  std::vector<size_t> sizes;
  const auto add = [&](const std::vector<uint8_t>& packet) {
    good.Add(packet);
    sizes.push_back(packet.size());
  };
  for (uint32_t i = 0; i < 12; ++i) {
    ByteWriter frame;
    frame.U32(1).U16(c.video == kCodecH265 ? 0x2601 : 0x6588).Fill(350, static_cast<uint8_t>(i));
    if (c.video == kCodecMjpeg) frame.bytes = JpegMosaic({{128, 96}}, 1).units[0].bytes;
    std::vector<std::vector<uint8_t>> packets = video.Packets(frame.bytes, i * 3600);
    packets[0].resize(12);
    packets[0].insert(packets[0].end(), c.payload.begin(), c.payload.end());
    if (i % 4 == 1) {  // encrypted
      const uint8_t extension[] = {0x40, 0, 0, 2, 0x80, 0, 0, 0, 0, 0x20, 0, 0};
      packets[1][0] |= 0x10;
      packets[1].insert(packets[1].begin() + 12, std::begin(extension), std::end(extension));
    }
    for (const auto& packet : packets) add(packet);
    for (const auto& packet : audio.Packets(std::vector<uint8_t>(100, 7), i * 320)) add(packet);
    static constexpr uint16_t kKinds[] = {1, 2, 3, 7, 13, 0x0101};
    const std::vector<uint8_t> data = {0x40, 14, 'Z', 'O', 2, 0, 24, 1, 2, 3, 4, 5, 6, 7, 8, 9, 0x42, 14, 'Z', 'O'};
    add(private_data.PrivatePacket(kKinds[i % 6], data, i * 3600, i % 2));
  }

  const auto parse = [&](ByteSpan bytes) {
    UnitCollector owner;
    WantPrivateData(&owner, kPrivateSegments);
    CRTPSplitter splitter(owner, 0);
    if (bytes.size() % 2 != 0) owner.settings.Set(&PlayerSettings::skip, 0);
    if (bytes.size() % 3 == 0) owner.settings.Set(&PlayerSettings::key, DecryptKey{1});
    const std::vector<uint8_t> stream = InBlocks(c, bytes, sizes);
    Feed(&splitter, stream, stream.size());
    splitter.EndOfData();
    Feed(&splitter, bytes, bytes.size());  // without the lengths, so the splitter reads wrong ones
  };
  EXPECT_EQ(TryDamaged(good.bytes, parse, {.seconds = 0.2}), "");
}

INSTANTIATE_TEST_SUITE_P(Sent, RtpDamageTest, testing::ValuesIn(kCases),
                         [](const auto& info) { return info.param.name; });

// A single splitter receives all damaged packets. They never end a frame, and in the second round every other one is
// missing.
TEST(RtpDamage, KeepsOnlyLimitedData) {
  ByteWriter good;
  good.U8(0x80).U8(96).U16(0).U32(0).U32(0).U8(0x41).Fill(60000, 1);
  for (const uint32_t step : {1, 2}) {
    UnitCollector owner;
    CRTPSplitter splitter(owner, 0);
    const std::vector<uint8_t> header = Blocks(kCodecH264, 0, {});
    Feed(&splitter, header, header.size());
    uint32_t sequence = 0;
    const auto parse = [&](ByteSpan bytes) {
      ByteWriter block;
      block.L32(static_cast<uint32_t>(bytes.size())).Add(bytes);
      if (bytes.size() >= 12) StoreBe16(&block.bytes[6], sequence += step);
      Feed(&splitter, block.bytes, block.bytes.size());
      owner.units.clear();
    };
    EXPECT_EQ(TryDamaged(good.bytes, parse, {.seconds = 0.5, .memory_mb = 300}), "");
  }
}

}  // namespace
}  // namespace tessel::test
