// Tests the modes of the demultiplexer that the splitter doesn't use.
#include "format/mpeg2/demuxer.h"

#include <gtest/gtest.h>

#include "support/clip.h"
#include "support/transport_stream.h"

namespace tessel::test {
namespace {

using Bytes = std::vector<uint8_t>;

template <class Writer>
Bytes TwoPictures() {
  Writer stream({.our_device = true});
  stream.Video(Bytes(6000, 1), true, 90000);
  stream.Video(Bytes(6000, 2), false, 93600);
  return stream.bytes();
}

TEST(PsTsDemuxer, PassesFramesOrPiecesToItsCallback) {
  const struct {
    SystemFormat format;
    bool direct;
    size_t records;
  } kCases[] = {{kFormatProgramStream, false, 2},
                {kFormatProgramStream, true, 4},
                {kFormatTransportStream, false, 2},
                {kFormatTransportStream, true, 66}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.records);
    const bool packs = c.format == kFormatProgramStream;
    size_t records = 0;
    Bytes joined;
    const auto take = [&](const PsTsOutputRecord& record) {
      const ByteSpan bytes = record.bytes.bytes();
      const uint32_t picture = bytes[0] - 1;
      EXPECT_EQ(record.stamp, 45000 + 1800 * picture);
      if (packs) {
        EXPECT_EQ(record.clock, record.stamp);
        EXPECT_EQ(record.extra->frame_number, picture);
        EXPECT_EQ((record.extra->marks & kMarkFrameEnd) != 0, (joined.size() + bytes.size()) % 6000 == 0);
      }
      joined.insert(joined.end(), bytes.begin(), bytes.end());
      ++records;
    };
    const auto demuxer = PSTSDEMUX_Create({c.format, c.direct, take});
    const Bytes stream = packs ? TwoPictures<ProgramStream>() : TwoPictures<TransportStream>();
    for (const bool flush : {false, true}) {
      PsTsDemuxIo io{.data = stream, .flush = flush, .tracks = {}};
      PSTSDEMUX_Parse(&io, demuxer.get());
      EXPECT_FALSE(io.record || io.damaged);
    }
    EXPECT_EQ(records, c.records);
    EXPECT_EQ(joined, ByteWriter().Fill(6000, 1).Fill(6000, 2).bytes);
  }
}

// An index reads only the beginnings of pictures, but must find the same pictures as playback.
TEST(PsTsDemuxer, FindsTheSamePicturesForAnIndex) {
  const CodedVideo video = Encode({.width = 176, .height = 144, .frames = 40, .key_distance = 10, .more = "-bf 0"});
  ProgramStream stream({.largest_packet = 300});
  for (uint32_t i = 0; i < video.units.size(); ++i) {
    stream.Video(video.units[i].bytes, video.units[i].type == kFrameI, 90000 + 3600 * i);
  }
  const ByteSpan whole = stream.bytes();
  const auto find = [](ByteSpan bytes, PsTsUse use) {
    std::vector<std::pair<uint64_t, std::optional<uint32_t>>> found;
    const auto take = [&found](const PsTsOutputRecord& frame) { found.emplace_back(frame.place.packet, frame.stamp); };
    const auto demuxer = PSTSDEMUX_Create({kFormatProgramStream, false, take});
    demuxer->program.use = use;
    for (const bool flush : {false, true}) {
      PsTsDemuxIo io{.data = bytes, .flush = flush, .tracks = {}};
      PSTSDEMUX_Parse(&io, demuxer.get());
      bytes = io.data;
    }
    return found;
  };
  for (size_t begin = 0; begin < whole.size(); begin += 97) {
    SCOPED_TRACE(begin);
    Bytes joined(whole.begin(), whole.end());
    joined.insert(joined.end(), whole.begin() + static_cast<std::ptrdiff_t>(begin), whole.end());
    EXPECT_EQ(find(joined, PsTsUse::kIndexing), find(joined, PsTsUse::kPlaying));
  }
}

}  // namespace
}  // namespace tessel::test
