#include "source/index/index_source.h"

#include <algorithm>
#include <utility>

#include "source/media_description.h"

namespace tessel {

ResultCode IIndexSource::Open(const char* path, const MediaHeaderBytes& header, int32_t video_track) {
  if (!file_.Open(path)) return TQ_ERR_END_OF_DATA;
  ReadMediaHeader(header, &header_);
  video_track_ = video_track;
  description_.header = header;
  Info() = DescribeHeader(header_);
  Info().video_tracks = 1;  // also when the header names no codec
  return GetFileInfo();
}

void IIndexSource::Scan(IndexProgressCallback on_progress) {
  on_progress_ = std::move(on_progress);
  IndexScan();
  file_ = {};  // what was listed stays, the buffer need not
  if (!Stopped()) on_progress_(kIndexDone);
}

void IIndexSource::AddPicture(const IndexedPicture& picture, IndexBuilder* index) const {
  if (!index->AddPicture(picture) && on_progress_) on_progress_(kIndexRevised);
}

void IIndexSource::SeekToTail(uint64_t not_before) {
  constexpr uint64_t kTail = 8u << 20;
  file_.Seek(std::max(not_before, file_.FileSize() - std::min(file_.FileSize(), kTail)));
}

}  // namespace tessel
