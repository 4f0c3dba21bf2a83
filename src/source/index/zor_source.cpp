#include "source/index/zor_source.h"

#include "source/joined_recordings.h"

namespace tessel {

ResultCode CZorSource::GetFileInfo() {
  constexpr uint32_t kOlderBitRate = 16000;  // older headers don't contain the bit rate
  if (file_.FileSize() < kSmallestFile) return TQ_ERR_NOT_SUPPORTED;
  file_.Seek(0, kHead);
  Restart(false);
  ZorPayload first;
  do {
    if (!NextPicture(&first)) return TQ_ERR_DECODE;
  } while (!first.key_frame);
  // The file may begin with the rest of another recording, which can't be played. The header that applies is the one
  // before the first key frame.
  if (parser_.header_bytes != description_.header) TakeHeader(parser_.header_bytes);
  if (parser_.header.older) Info().audio[0].bit_rate = kOlderBitRate;
  first_ = {first.stamp_ms, first.frame_number};
  Info().width = first.size.width;
  Info().height = first.size.height;
  Info().data_start = OffsetOf(first);
  Video().first_time_ms = Video().last_time_ms = first.stamp_ms;
  Video().first_time = Video().last_time = first.time;

  SeekToTail(Info().data_start);
  Restart(true);
  ReadToEnd();
  if (sound_ms_ > first_.stamp) AssumeEnd(*sound_ms_ - first_.stamp);
  if (!sound_ms_) Info().audio[0] = {};
  return TQ_OK;
}

void CZorSource::IndexScan() {
  file_.Seek(Info().data_start);
  Restart(false);
  *key_frames_ = ReadToEnd();
}

bool CZorSource::FindListed(const CKeyFrameList& list, size_t index) {
  description_.header = *FindHeader(file_.File(), list, index, description_.header);
  Info().data_start = list[index].offset;
  file_.Seek(Info().data_start, kHead);
  Restart(false);
  ZorPayload first;
  if (!NextPicture(&first) || OffsetOf(first) != Info().data_start || !first.key_frame) return false;
  first_ = {first.stamp_ms, first.frame_number};
  Video().first_time_ms = first.stamp_ms;
  Video().first_time = first.time;
  return true;
}

CKeyFrameList CZorSource::ReadToEnd() {
  RecordingIndex index(first_, Info().data_start, 0, 1);
  std::shared_ptr<const MediaHeaderBytes> header;
  for (ZorPayload picture; NextPicture(&picture);) {
    if (!header || *header != parser_.header_bytes) {
      header = std::make_shared<const MediaHeaderBytes>(parser_.header_bytes);
    }
    AddPicture({.access = picture.key_frame ? IndexedPicture::kKeyFrame : IndexedPicture::kNoAccess,
                .offset = OffsetOf(picture),
                .size = static_cast<uint32_t>(picture.group_size),
                .header = header,
                .date = picture.time},
               {picture.stamp_ms, picture.frame_number}, &index);
  }
  return index.Finish(file_.Position(), &Video());
}

void CZorSource::Restart(bool counts_all) {
  counts_all_ = counts_all;
  parser_ = {};
  ZORPARSE_ParseHeader(description_.header, &parser_);
}

bool CZorSource::NextPicture(ZorPayload* picture) {
  while (!Stopped()) {
    ZorParseIo io{file_.Unread(), {}};
    const size_t unread = io.data.size();
    ZORPARSE_Parse(&io, &parser_);
    file_.Skip(unread - io.data.size());
    if (io.payload && io.payload->kind == kPinVideo) {
      *picture = *io.payload;
      if (counts_all_ || !picture->IsSkipped()) return true;
    } else if (io.payload) {
      sound_ms_ = io.payload->stamp_ms;
    } else if (!ReadMore()) {
      // Intact groups may follow one whose damaged length extends beyond the window or the file.
      if (file_.Unread().size() < ZorGroupHeader::kSize) return false;
      file_.Skip(1);
    }
  }
  return false;
}

}  // namespace tessel
