#include "source/index/zor_source.h"

#include <algorithm>

namespace tessel {
namespace {

constexpr size_t kNeedsMore = 0;
constexpr size_t kNoGroup = SIZE_MAX;

bool IsGroup(const ZorGroupHeader& group) {
  const bool known_kind = group.kind == ZorGroupHeader::kVideo || group.kind == ZorGroupHeader::kOther;
  const bool known_type =
      (group.type >= 0x1001 && group.type <= 0x1007) || (group.type >= 0x2001 && group.type <= 0x3001);
  return group.start_word == 1 && known_kind && known_type && group.blocks <= 6;
}

bool IsKeyFrame(const ZorGroupHeader& group) { return group.type == ZorGroupHeader::kKeyFrame; }

}  // namespace

ResultCode CZorSource::Describe() {
  if (file_.FileSize() < kSmallestFile) return TQ_ERR_NOT_SUPPORTED;
  file_.Seek(0, kBegin);
  do {
    if (!NextPictures(&first_)) return TQ_ERR_DECODE;
  } while (!IsKeyFrame(first_));
  info_.width = first_.width;
  info_.height = first_.height;
  info_.data_start = first_.offset;
  VideoTrackInfo& video = info_.video[0];
  video.first_time_ms = TimeOf(first_);
  video.first_time = DateOf(first_.packed_time);
  Extend(first_);

  const uint64_t end = file_.FileSize() - std::min(file_.FileSize(), kEnd);
  file_.Seek(std::max(end, first_.offset));
  for (Group group; NextPictures(&group);) Extend(group);
  return TQ_OK;
}

void CZorSource::ListKeyFrames() {
  file_.Seek(first_.offset);
  for (Group group; NextPictures(&group);) {
    Extend(group);
    if (!IsKeyFrame(group)) continue;
    Add({.offset = group.offset,
         .time_ms = TimeOf(group) - TimeOf(first_),
         .frame_number = group.frame_number - first_.frame_number,
         .size = group.unit_size,
         .time = DateOf(group.packed_time)});
  }
}

uint64_t CZorSource::TimeOf(const Group& group) const { return uint64_t{group.stamp_64} * 1000 / 64; }

// The file goes at least as far as this group.
void CZorSource::Extend(const Group& group) {
  const uint32_t further = std::max(group.blocks, 1u) - 1;
  const uint32_t rate = group.frame_rate == 0 ? 25 : group.frame_rate;
  VideoTrackInfo& video = info_.video[0];
  video.last_frame = group.frame_number + further - first_.frame_number;
  video.last_time_ms = TimeOf(group) + further * (1000 / rate);
  video.last_time = DateOf(group.packed_time);
}

bool CZorSource::NextPictures(Group* group) {
  while (!Stopped()) {
    const size_t size = ReadGroup(file_.Unread(), group);
    if (size == kNeedsMore && file_.ReadMore()) continue;
    const ByteSpan unread = file_.Unread();
    if (size == kNeedsMore && unread.size() < ZorGroupHeader::kSize) return false;
    if (size == kNeedsMore || size == kNoGroup) {
      // At the end, whole groups may still lie behind one whose length is damaged.
      file_.Skip(std::min(FindGroup(unread, 1), unread.size() - 3));  // the last bytes may begin a start word
      continue;
    }
    group->offset = file_.Position();
    file_.Skip(size);
    if (group->kind == ZorGroupHeader::kVideo) return true;
  }
  return false;
}

// The size of the group that begins the bytes, or one of the two values above.
size_t CZorSource::ReadGroup(ByteSpan bytes, Group* group) const {
  ByteReader reader(bytes);
  static_cast<ZorGroupHeader&>(*group) = ReadGroupHeader(&reader);
  if (!reader.Ok()) return kNeedsMore;
  if (!IsGroup(*group)) return kNoGroup;
  ResolveSize(group);
  group->unit_size = ZorGroupHeader::kSize;
  for (uint32_t i = 0; i < group->blocks; ++i) {
    const ZorBlockHeader block = ReadBlockHeader(&reader);
    if (!reader.Ok()) return kNeedsMore;
    const uint64_t longest = !IsVideoBlock(block.type) ? 5120 : uint64_t{group->width} * group->height * 3 / 2;
    const bool known_type = IsAudioBlock(block.type) || IsVideoBlock(block.type) || block.type == 0x2001 ||
                            block.type == 0x2002 || (block.type >= 0x3001 && block.type <= 0x3003);
    if (!known_type || block.payload_size > longest) return kNoGroup;
    reader.Skip(block.payload_size);
    if (!reader.Ok()) return kNeedsMore;
    if (i == 0) group->unit_size += ZorBlockHeader::kSize + block.payload_size;
  }
  return reader.Position();
}

void CZorSource::ResolveSize(Group* group) const {
  constexpr uint32_t k525Lines = 0x1002, kSizeInHeader = 0x20020302;
  const uint32_t word = group->size_word;
  group->width = header_.width;
  group->height = header_.height;
  if (header_.older && LoadLe32(&header_bytes_[8]) == kSizeInHeader) return;  // groups of this encoder tell none
  const uint32_t standard = header_.older ? LoadLe16(&header_bytes_[18]) : k525Lines;
  if (ResolvePictureSize(word, standard, &group->width, &group->height) || word >> 16 == 0) return;
  group->width = word & 0xFFFF;  // newer cameras have larger pictures
  group->height = word >> 16;
}

}  // namespace tessel
