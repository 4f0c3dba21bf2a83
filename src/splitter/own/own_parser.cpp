#include "splitter/own/own_parser.h"

#include <algorithm>
#include <cstring>

#include "splitter/frame_buffer.h"

namespace tessel {
namespace {

constexpr uint32_t kStartWord = 1;
// Versions of old encoders.
constexpr uint32_t kSizeInHeader = 0x20020302;  // their groups tell no picture size
constexpr uint32_t kFlickers = 0x20040309;

bool IsPrivateBlock(uint32_t type) { return type == 0x2001 || type == 0x2002 || (type >= 0x3001 && type <= 0x3003); }

bool IsGroup(const ZorGroupHeader& group) {
  const bool known_kind = group.kind == ZorGroupHeader::kVideo || group.kind == ZorGroupHeader::kOther;
  const bool known_type =
      (group.type >= 0x1001 && group.type <= 0x1007) || group.type == 0x2001 || group.type == 0x3001;
  return group.start_word == kStartWord && known_kind && known_type && group.blocks <= 6;
}

// Where the next group may begin; the last three bytes may be the first ones of its start word.
size_t FindStartWord(ByteSpan bytes, size_t from) {
  while (from + 4 <= bytes.size() && LoadLe32(&bytes[from]) != kStartWord) ++from;
  return from;
}

// Bytes that were lost make a block reach into the groups behind it.
bool ReachesIntoGroup(ByteSpan bytes, size_t block_size) {
  const ByteSpan behind = bytes.subspan(block_size);
  if (behind.size() >= 4 && LoadLe32(behind.data()) == kStartWord) return false;
  for (size_t at = ZorBlockHeader::kSize; (at = FindStartWord(bytes, at)) < block_size; ++at) {
    ByteReader reader(bytes.subspan(at));
    if (IsGroup(ReadGroupHeader(&reader)) && reader.Ok()) return true;
  }
  return false;
}

uint32_t ToMs(uint64_t stamp_64) { return static_cast<uint32_t>(stamp_64 * 1000 / 64); }

}  // namespace

bool ZorParser::ParseHeader(ByteSpan bytes) {
  MediaHeader header;
  if (!ReadMediaHeader(bytes, &header) || header.system_format != kFormatOwn) return false;
  if (std::memcmp(bytes.data(), "4MOZ", 4) == 0) return false;  // such files are recognised, but not their groups
  header_ = header;
  encoder_version_ = header.older ? LoadLe32(&bytes[8]) : 0;
  lines_625_ = header.older && LoadLe16(&bytes[18]) == 0x1001;
  deflicker_ = false;
  return true;
}

ZorParser::Step ZorParser::Parse(ByteSpan bytes) {
  Step step;
  size_t taken = 0;
  do {
    const ByteSpan left = bytes.subspan(step.consumed);
    // A group may begin before all blocks of the last one have come.
    const bool at_group = next_block_ == group_.blocks || (left.size() >= 4 && LoadLe32(left.data()) == kStartWord);
    taken = at_group ? TakeGroup(left) : TakeBlock(left, &step.payload);
    step.consumed += taken;
  } while (taken > 0 && !step.payload);
  return step;
}

size_t ZorParser::TakeGroup(ByteSpan bytes) {
  if (ParseHeader(bytes)) {
    DropGroup();
    return kMediaHeaderSize;
  }
  ByteReader reader(bytes);
  const ZorGroupHeader group = ReadGroupHeader(&reader);
  if (!reader.Ok()) return 0;
  if (!IsGroup(group)) return PassDamage(bytes);
  group_ = group;
  group_.frame_rate = std::max(group.frame_rate, 1u);
  next_block_ = 0;
  ResolveSize();
  return ZorGroupHeader::kSize;
}

void ZorParser::ResolveSize() {
  constexpr uint32_t k625Lines = 0x1001, k525Lines = 0x1002;
  const uint32_t word = group_.size_word;
  uint32_t width = 0, height = 0;
  if (encoder_version_ != kSizeInHeader &&
      !ResolvePictureSize(word, lines_625_ ? k625Lines : k525Lines, &width, &height) &&
      !ResolvePictureSize(word, k525Lines, &width, &height)) {
    width = word & 0xFFFF;  // newer cameras have larger pictures
    height = word >> 16;
  }
  const bool told = width != 0 && height != 0;
  width_ = told ? width : header_.width;
  height_ = told ? height : header_.height;
  deflicker_ = deflicker_ || (encoder_version_ == kFlickers && width_ == 704 && (height_ == 576 || height_ == 480));
}

size_t ZorParser::TakeBlock(ByteSpan bytes, std::optional<ZorPayload>* payload) {
  ByteReader reader(bytes);
  const ZorBlockHeader block = ReadBlockHeader(&reader);
  if (!reader.Ok()) return 0;
  if (!IsBlock(block)) return PassDamage(bytes);
  const size_t size = ZorBlockHeader::kSize + size_t{block.payload_size};
  if (size > bytes.size()) return 0;
  if (ReachesIntoGroup(bytes, size)) return PassDamage(bytes);
  Describe(block.type, bytes.first(size), &payload->emplace());
  ++next_block_;
  return size;
}

size_t ZorParser::PassDamage(ByteSpan bytes) {
  damaged_ = true;
  DropGroup();
  return FindStartWord(bytes, 1);
}

bool ZorParser::IsBlock(const ZorBlockHeader& block) const {
  uint64_t longest = 0;
  if (IsVideoBlock(block.type)) {
    longest = uint64_t{width_} * height_ * 3 / 2;
  } else if (IsAudioBlock(block.type)) {
    longest = uint64_t{header_.sample_rate} * header_.bits_per_sample / 80;  // 100 ms of plain samples
  } else if (IsPrivateBlock(block.type)) {
    longest = 4096;
  } else {
    return false;
  }
  const bool told = longest != 0;
  return block.payload_size <=
         (told ? std::min<uint64_t>(longest, FrameBuffer::kMaxPayload) : FrameBuffer::kMaxPayload);
}

void ZorParser::Describe(uint32_t block_type, ByteSpan block, ZorPayload* payload) {
  payload->block = block;
  if (IsAudioBlock(block_type)) {
    payload->codec = static_cast<CodecId>(header_.audio_codec);
    payload->stamp_ms = ToMs(group_.stamp_64 + uint64_t{2} * next_block_);
    return;
  }
  if (!IsVideoBlock(block_type)) return;
  // Devices that went over to standard H.264 kept the old header.
  const ByteSpan data = payload->data();
  if (header_.video_codec == kCodecOwnH264 && data.size() >= 4 && LoadBe32(data.data()) == 1) {
    header_.video_codec = kCodecH264;
  }
  payload->codec = static_cast<CodecId>(header_.video_codec);
  payload->stamp_ms = ToMs(group_.stamp_64) + next_block_ * 1000 / group_.frame_rate;
  payload->frame_number = group_.frame_number + next_block_;
  payload->frame_rate = group_.frame_rate;
  payload->further_pictures = group_.blocks - 1;
  payload->width = width_;
  payload->height = height_;
  constexpr uint32_t kInterlaced = 0x20;
  payload->interlaced = (LoadLe32(&block[8]) & kInterlaced) != 0;
  payload->deflicker = deflicker_;
  payload->time = DateOf(group_.packed_time);
  payload->after_gap = damaged_ && payload->frame_number != next_number_;
  damaged_ = false;
  next_number_ = payload->frame_number + 1;
}

}  // namespace tessel
