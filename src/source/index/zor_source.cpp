#include "source/index/zor_source.h"

#include <algorithm>

namespace tessel {
namespace {

constexpr GroupLimits::Types kGroupTypes[] = {{0x1001, 0x1007}, {0x2001, 0x3001}};
constexpr GroupLimits::Types kBlockTypes[] = {{0x1001, 0x1005}, {0x2001, 0x2002}, {0x3001, 0x3003}};
constexpr GroupLimits kLimits{.group_types = kGroupTypes,
                              .block_types = kBlockTypes,
                              .video_blocks = 3,
                              .other_blocks = 6,
                              .audio_payload = 1024,
                              .data_payload = 5120};

}  // namespace

ResultCode CZorSource::GetFileInfo() {
  constexpr uint32_t kOlderBitRate = 16000;  // older headers have no field for it
  if (file_.FileSize() < kSmallestFile) return TQ_ERR_NOT_SUPPORTED;
  if (!ReadFirstGroup()) return TQ_ERR_DECODE;
  Info().width = first_.picture.width;
  Info().height = first_.picture.height;
  Info().data_start = first_.offset;
  Video().first_time_ms = Video().last_time_ms = StampMs(first_.header, 0);
  Video().first_time = Video().last_time = DateOf(first_.header.packed_time);

  SeekToTail(first_.offset);
  ReadToEnd();
  if (header_.older) Info().audio[0].bit_rate = kOlderBitRate;
  if (!has_audio_) Info().audio[0] = {};
  return TQ_OK;
}

void CZorSource::IndexScan() {
  file_.Seek(first_.offset);
  *key_frames_ = ReadToEnd();
}

bool CZorSource::ReadFirstGroup() {
  file_.Seek(0, kHead);
  while (NextVideoGroup(&first_)) {
    if (first_.header.type == ZorGroupHeader::kKeyFrame) return true;
  }
  return false;
}

CKeyFrameList CZorSource::ReadToEnd() {
  RecordingIndex index({StampMs(first_.header, 0), first_.header.frame_number}, first_.offset, 0, 1);
  for (Group group; NextVideoGroup(&group);) {
    const ZorGroupHeader& header = group.header;
    IndexedPicture picture{.offset = group.offset, .size = group.unit_size, .date = DateOf(header.packed_time)};
    if (header.type == ZorGroupHeader::kKeyFrame) picture.access = IndexedPicture::kKeyFrame;
    // With codec 1 a P picture shares its group with its B pictures.
    for (uint32_t block = 0; block < std::max(1u, header.blocks); ++block) {
      AddPicture(picture, {StampMs(header, block), header.frame_number + block}, &index);
      picture.access = IndexedPicture::kNoAccess;
    }
  }
  return index.Finish(file_.Position(), &Video());
}

bool CZorSource::NextVideoGroup(Group* group) {
  constexpr size_t kStartWordBegun = 3;  // so many bytes at the end of a window may be part of one
  while (!Stopped()) {
    const GroupState state = ParseGroup(file_.Unread(), group);
    if (state == GroupState::kWhole) {
      group->offset = file_.Position();
      file_.Skip(group->size);
      if (group->header.kind == ZorGroupHeader::kVideo) return true;
      has_audio_ = true;
      continue;
    }
    if (state == GroupState::kCutOff && file_.ReadMore()) continue;
    // Whole groups may also lie after one whose damaged length reaches beyond the window or the file.
    const ByteSpan unread = file_.Unread();
    if (unread.size() < ZorGroupHeader::kSize) return false;
    file_.Skip(std::min(FindGroup(unread, 1), unread.size() - kStartWordBegun));
  }
  return false;
}

GroupState CZorSource::ParseGroup(ByteSpan bytes, Group* group) const {
  ByteReader reader(bytes);
  group->header = ReadGroupHeader(&reader);
  if (!reader.Ok()) return GroupState::kCutOff;
  if (!CheckGroupHeader(group->header, kLimits)) return GroupState::kDamaged;
  group->picture = GroupPictureSize(group->header, header_);
  group->unit_size = ZorGroupHeader::kSize;
  const GroupState state = ReadBlocks(&reader, group->header, WithPictureSize(kLimits, group->picture),
                                      [&](const ZorBlockHeader&, ByteSpan) {
                                        if (group->unit_size == ZorGroupHeader::kSize)
                                          group->unit_size = static_cast<uint32_t>(reader.Position());
                                      });
  group->size = static_cast<uint32_t>(reader.Position());
  return state;
}

}  // namespace tessel
