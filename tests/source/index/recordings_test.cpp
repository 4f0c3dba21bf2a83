// Recordings in the forms that devices write, which ffmpeg doesn't know.
#include <gtest/gtest.h>

#include "core/media/ts_packets.h"
#include "source/index/index_of.h"
#include "source/own_groups.h"
#include "support/access_units.h"
#include "support/own_stream.h"
#include "support/program_stream.h"

namespace tessel {
namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint8_t kVideo = 0xE0;

const std::vector<test::AccessUnit>& Pictures() {
  static const Bytes stream = test::ElementaryStream({.frames = 60, .key_distance = 20, .more = "-bf 0"});
  static const std::vector<test::AccessUnit> units = test::CutAccessUnits(stream, kCodecH264);
  return units;
}

// A recording, and where its pictures lie.
struct Recording {
  Bytes bytes;
  std::vector<size_t> packs;    // or groups
  std::vector<size_t> packets;  // the first one of each picture
};

Recording Program(const test::ProgramStream::Settings& settings, uint64_t first_stamp = 90000) {
  test::ProgramStream stream(settings);
  Recording recording;
  for (const test::AccessUnit& unit : Pictures()) {
    const size_t at = stream.bytes().size();
    stream.Video(unit.bytes, unit.key, first_stamp + 3600 * recording.packs.size());
    if (settings.audio_type != 0) stream.Audio(Bytes(320, 0x55), first_stamp + 3600 * recording.packs.size());
    recording.packs.push_back(at);
    recording.packets.push_back(at + FindPsStartCode(ByteSpan(stream.bytes()).subspan(at), kVideo));
  }
  recording.bytes = stream.bytes();
  return recording;
}

Recording Own() {
  test::OwnStream stream({});
  Recording recording;
  for (const test::AccessUnit& unit : Pictures()) {
    recording.packs.push_back(stream.bytes().size());
    stream.Video(unit.bytes, unit.key ? kFrameI : kFrameP);
    stream.Audio(Bytes(320, 0x55));
  }
  recording.bytes = stream.bytes();
  return recording;
}

void ExpectKeyFrames(const test::Index& index, const std::vector<size_t>& places) {
  const VideoTrackInfo& video = index.info.video[0];
  EXPECT_EQ(video.last_frame - video.first_frame + 1, 60u);
  EXPECT_NEAR(static_cast<double>(video.last_time_ms - video.first_time_ms), 59 * 40, 16);
  ASSERT_EQ(index.key_frames.size(), 3u);
  for (size_t i = 0; i < 3; ++i) {
    EXPECT_EQ(index.key_frames[i].offset, places[20 * i]);
    EXPECT_EQ(index.key_frames[i].frame_number, video.first_frame + 20 * i);
    EXPECT_NEAR(static_cast<double>(index.key_frames[i].time_ms), 800.0 * static_cast<double>(i), 16);  // 1/64 s
  }
}

TEST(IndexOfRecordings, FindsTheKeyFramesOfEveryForm) {
  const Recording plain = Program({});
  ExpectKeyFrames(test::IndexOf(plain.bytes), plain.packets);
  const Recording recorder = Program({.audio_type = 0x90, .maker = true});
  const test::Index numbered = test::IndexOf(recorder.bytes);
  ExpectKeyFrames(numbered, recorder.packs);
  EXPECT_EQ(numbered.opened.video[0].last_frame, 59u);  // known without a scan
  const Recording own = Own();
  ExpectKeyFrames(test::IndexOf(own.bytes), own.packs);

  for (const test::Index& index : {numbered, test::IndexOf(own.bytes)}) {
    const _TQ_SYSTEM_TIME_ start{2024, 5, 0, 17, 10, 20, 30, 0};
    EXPECT_EQ(index.info.video[0].first_time, start);
    EXPECT_EQ(index.info.video[0].last_time.second, 32);
    EXPECT_EQ(index.key_frames[2].time.second, 31);
  }
}

// Nobody here has the key: the place in the stream tells.
TEST(IndexOfRecordings, FindsTheKeyFramesOfEncryptedOnes) {
  Recording recording = Program({.maker = true});
  Bytes& bytes = recording.bytes;
  for (size_t at = 0; (at += FindPsStartCode(ByteSpan(bytes).subspan(at), kVideo)) < bytes.size();) {
    PesHeader header;
    ASSERT_EQ(ReadPesHeader(ByteSpan(bytes).subspan(at), &header), TQ_OK);
    bytes[at + 6] |= 0x10;
    for (size_t i = at + header.header_size; i < at + header.packet_size; ++i) bytes[i] ^= 0xA5;
    at += header.packet_size;
  }
  ExpectKeyFrames(test::IndexOf(bytes), recording.packs);
}

// Some recorders let each picture refer to the last key frame alone, and say so: 0x08 in descriptor 0x42.
TEST(IndexOfRecordings, AlsoEntersAtPicturesThatNeedOnlyTheKeyFrame) {
  Recording recording = Program({.maker = true});
  const uint8_t descriptor[] = {0x42, 14, 'Z', 'O'};
  for (auto at = recording.bytes.begin();;) {
    at = std::search(at, recording.bytes.end(), std::begin(descriptor), std::end(descriptor));
    if (at == recording.bytes.end()) break;
    at[10] |= 0x08;
    ++at;
  }
  const test::Index index = test::IndexOf(recording.bytes);
  ASSERT_EQ(index.key_frames.size(), 60u);
  EXPECT_EQ(index.key_frames[20].reference_size, 0u);
  const KeyFrameEntry& entry = index.key_frames[23];
  EXPECT_EQ(entry.offset, recording.packs[23]);
  EXPECT_EQ(entry.reference_distance, recording.packs[23] - recording.packs[20]);
  EXPECT_EQ(entry.reference_size, recording.packs[21] - recording.packs[20]);
}

TEST(IndexOfRecordings, PassesDamage) {
  // The key frame of the second group is gone. What was under assembly and what needs it doesn't count: the splitter
  // drops it too.
  Recording plain = Program({});
  std::fill_n(plain.bytes.begin() + static_cast<ptrdiff_t>(plain.packs[20]), 1000, uint8_t{7});
  const test::Index program = test::IndexOf(plain.bytes);
  ASSERT_EQ(program.key_frames.size(), 2u);
  EXPECT_EQ(program.key_frames[1].offset, plain.packets[40]);
  EXPECT_EQ(program.key_frames[1].frame_number, 1u + 19u);

  // A length that reaches behind the end of the file.
  Recording own = Own();
  StoreLe32(&own.bytes[own.packs[20] + ZorGroupHeader::kSize + 16], 352 * 288 * 3 / 2);
  own.bytes.resize(own.packs[41]);
  const test::Index index = test::IndexOf(own.bytes);
  ASSERT_EQ(index.key_frames.size(), 2u);
  EXPECT_EQ(index.key_frames[1].offset, own.packs[40]);
}

TEST(IndexOfRecordings, SaysWhenTheyGoBackwards) {
  Bytes twice = Program({.maker = true}).bytes;
  twice.insert(twice.end(), twice.begin(), twice.end());
  const test::Index index = test::IndexOf(twice);
  EXPECT_EQ(index.key_frames.size(), 6u);
  EXPECT_EQ(index.revised, 1);
}

TEST(IndexOfRecordings, RefusesWhatItCannotKnow) {
  const Recording recording = Program({});
  EXPECT_EQ(test::IndexOf(Bytes(recording.bytes.begin(), recording.bytes.begin() + 1000)).result, TQ_ERR_NOT_SUPPORTED);
  // Transport streams of 4 GB.
  const auto ts = test::MakeFile(test::VideoCommand({}) + "-f mpegts {out}", "ts");
  const auto large = test::StreamFolder() / "index_large";
  std::filesystem::copy_file(ts, large, std::filesystem::copy_options::overwrite_existing);
  std::filesystem::resize_file(large, uint64_t{1} << 32);
  EXPECT_EQ(test::IndexOf(large).result, TQ_ERR_NOT_SUPPORTED);
  std::filesystem::remove(large);
}

// A file of headers alone must not fill the memory.
TEST(IndexOfRecordings, KeepsItsListShort) {
  constexpr uint32_t kGroups = 3 << 19;
  const Bytes own = Own().bytes;
  Bytes bytes(own.begin(), own.begin() + kMediaHeaderSize + ZorGroupHeader::kSize);
  StoreLe32(&bytes[kMediaHeaderSize + 16], 0x1000);  // no blocks
  bytes.resize(kMediaHeaderSize + size_t{kGroups} * ZorGroupHeader::kSize);
  for (uint32_t i = 1; i < kGroups; ++i) {
    uint8_t* const group = &bytes[kMediaHeaderSize + size_t{i} * ZorGroupHeader::kSize];
    std::copy_n(&bytes[kMediaHeaderSize], size_t{ZorGroupHeader::kSize}, group);
    StoreLe32(group + 4, 0x1000 + i);
  }
  const test::Index index = test::IndexOf(bytes);
  EXPECT_EQ(index.info.video[0].last_frame, kGroups - 1);
  EXPECT_LE(index.key_frames.size(), 1u << 20);
  EXPECT_EQ(index.key_frames.front().frame_number, 0u);
  EXPECT_GE(index.key_frames.back().frame_number, kGroups - 2);
}

}  // namespace
}  // namespace tessel
