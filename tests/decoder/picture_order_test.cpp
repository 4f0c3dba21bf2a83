#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

#include "core/bytes/annex_b.h"
#include "core/bytes/bit_reader.h"
#include "decoder/picture_cache.h"
#include "decoder/renderer_stand_in.h"
#include "decoder/video_stream.h"

namespace tessel {
namespace {

TEST(PictureCacheTest, HandsOutTheSmallestStampFirst) {
  struct Put {
    uint32_t sequence;
    uint32_t stamp_ms;
  };
  constexpr uint32_t kWrap = 0U - 40;
  const struct {
    const char* name;
    uint32_t depth;
    std::vector<Put> puts;          // numbered as they come
    std::vector<uint32_t> at_once;  // stamps that leave before the end
    std::vector<uint32_t> at_the_end;
  } cases[] = {
      {"no reordering", 0, {{0, 0}, {0, 40}, {0, 80}}, {0, 40, 80}, {}},
      {"two B pictures", 1, {{0, 0}, {0, 120}, {0, 40}, {0, 80}, {0, 240}}, {0, 40, 80, 120}, {240}},
      {"B pictures as references", 2, {{0, 0}, {0, 160}, {0, 80}, {0, 40}, {0, 120}}, {0, 40, 80}, {120, 160}},
      {"the clock starts anew", 2, {{0, 9000}, {0, 9040}, {1, 0}, {1, 40}}, {9000, 9040}, {0, 40}},
      {"the stamps wrap", 1, {{0, kWrap}, {0, 40}, {0, 0}, {0, 80}}, {kWrap, 0, 40}, {80}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    CPictureCache cache;
    uint32_t number = 0, next_number = 0;
    const auto take = [&](bool at_end) {
      std::vector<uint32_t> stamps;
      while (cache.Get(at_end)) {
        const Picture picture = cache.Pop();
        stamps.push_back(picture.record.stamp_ms);
        EXPECT_EQ(picture.record.frame_number, next_number++);
      }
      return stamps;
    };
    std::vector<uint32_t> at_once;
    for (const Put& put : c.puts) {
      Picture picture;
      picture.sequence = put.sequence;
      picture.record.stamp_ms = put.stamp_ms;
      picture.record.frame_number = number++;
      picture.reorder_depth = c.depth;
      cache.Put(std::move(picture));
      for (const uint32_t stamp_ms : take(false)) at_once.push_back(stamp_ms);
    }
    EXPECT_EQ(at_once, c.at_once);
    EXPECT_EQ(take(true), c.at_the_end);
  }
}

// The stream's sequence parameter set, ended before what tells how far pictures are reordered (H.264 7.3.2.1.1).
std::vector<uint8_t> WithoutVui(ByteSpan unit) {
  size_t sequence = FindNal(unit);
  while (AvcNalType(unit[sequence]) != 7) sequence = FindNal(unit, sequence);
  const ByteSpan set = unit.subspan(sequence + 1);
  BitReader bits(set, BitReader::kSkipEmulation);
  bits.Skip(24);
  for (int i = 0; i < 4; ++i) bits.Ue();  // id, chroma format, bit depths
  bits.Skip(2);
  for (int i = 0; i < 4; ++i) bits.Ue();  // frame numbers, order count type 0, references
  bits.Skip(1);
  bits.Ue(), bits.Ue();  // size
  bits.Skip(3);          // frames only, direct inference, no cropping
  const uint64_t kept = bits.BitsRead();
  std::vector<uint8_t> out(unit.begin(), unit.begin() + sequence + 1);
  BitReader copy(set, BitReader::kSkipEmulation);
  for (uint64_t i = 0; i < kept / 8; ++i) out.push_back(static_cast<uint8_t>(copy.Bits(8)));
  const int rest = static_cast<int>(kept % 8);
  // No VUI, then the stop bit.
  const uint32_t tail = (copy.Bits(rest) << 2 | 1) << (14 - rest);
  out.push_back(static_cast<uint8_t>(tail >> 8));
  if (rest > 6) out.push_back(static_cast<uint8_t>(tail));
  const size_t next = FindNal(unit, sequence) - 3;
  out.insert(out.end(), unit.begin() + next, unit.end());
  return out;
}

TEST(PictureOrderTest, SortsStreamsThatDoNotTell) {
  test::VideoStreamData stream = test::StreamOf({.frames = 50, .more = "-bf 3 -b_strategy 0"});
  for (test::VideoUnitData& unit : stream.units) {
    if (unit.info.frame_type == kFrameI) unit.bytes = WithoutVui(unit.bytes);
  }
  VideoStream told;
  KeyFrame key;
  ASSERT_TRUE(ReadAvcStream(stream.units[0].bytes, &told, &key));
  ASSERT_FALSE(told.reorder_depth);
  test::RendererStandIn owner;
  CZOVDecoder decoder(owner, kPinVideo, kCodecH264);
  decoder.SetVideoPostProcess(1, 1);
  for (const bool again : {false, true}) {
    SCOPED_TRACE(again);
    decoder.Reset();
    owner.shown.clear();
    for (const test::VideoUnitData& unit : stream.units) owner.Pump(decoder, unit.bytes, unit.info);
    owner.Drain(decoder);
    ASSERT_EQ(owner.shown.size(), stream.pictures.size());
    for (uint32_t i = 0; i < owner.shown.size(); ++i) {
      EXPECT_EQ(owner.shown[i].record.stamp_ms, i * 40);
      EXPECT_TRUE(owner.shown[i].picture == stream.pictures[i]) << i;
    }
  }
}

}  // namespace
}  // namespace tessel
