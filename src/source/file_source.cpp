#include "source/file_source.h"

#include <algorithm>
#include <new>
#include <utility>

#include "source/stored_index.h"

namespace tessel {

// --- opening

ResultCode CFileSource::OpenFile(const char* path, bool* opened) {
  if (!path || !opened) return TQ_ERR_PARAM;
  Close();
  ResultCode result;
  try {
    result = Open(path);
  } catch (const std::bad_alloc&) {
    result = TQ_ERR_ALLOC;
  }
  if (result != TQ_OK) {
    Close();
    return result;
  }
  *opened = true;
  _TQ_MEDIA_INFO_ info;
  GetMediaInfo(&info);
  return owner_.ConnectPin(kPinVideo, info.system_format);
}

ResultCode CFileSource::Open(const char* path) {
  FileHandle file(SYS_OpenFile(path, kFileReadShared));
  if (!file) return TQ_ERR_END_OF_DATA;
  if (const ResultCode result = manager_.Open(path); result != TQ_OK) return result;

  _TQ_MEDIA_INFO_ info = manager_.Info();
  MediaHeader header;
  ReadMediaHeader(manager_.Header(), &header);
  if (!header.older && header.audio_codec == kCodecNone) info.audio_tracks = 0;  // the recorder says that it is silent
  {
    std::lock_guard lock(mutex_);
    info_ = info;  // the owner asks for it, to size the buffer
  }
  SetKeyFrames(ReadTrackIndex(file.get(), static_cast<uint32_t>(video_track_.load())));  // then no scan is needed

  std::shared_ptr<FileFeed> feed;
  if (info.system_format == kFormatMp4) {
    feed = std::make_shared<Mp4Feed>(owner_, path);
  } else {
    std::shared_ptr<CStreamBuffer> buffer = owner_.StreamBuffer(0);
    if (!buffer) return TQ_ERR_ALLOC;
    buffer->Clear();
    feed = std::make_shared<ByteFeed>(owner_, std::move(file), std::move(buffer), manager_.Header(), info,
                                      manager_.Tables());
  }
  std::lock_guard lock(mutex_);
  feed_ = std::move(feed);
  return TQ_OK;
}

ResultCode CFileSource::Close() {
  manager_.Close();
  std::lock_guard lock(mutex_);
  info_ = {};
  key_frames_.reset();
  feed_.reset();
  return TQ_OK;
}

// --- the index

void CFileSource::StartIndex() {
  if (HasKeyFrameIndex() || !owner_.Callbacks().file_index.IsSet()) {
    manager_.Close();
    return;
  }
  TakeIndex();  // MP4 has its list already
  manager_.StartIndex([this] { ReportIndex(TQ_ERR_END_OF_DATA); },
                      [this] {
                        TakeIndex();  // first, so that the application may ask for it in its callback
                        ReportIndex(TQ_OK);
                      });
}

void CFileSource::TakeIndex() {
  SetKeyFrames(manager_.TakeKeyFrames());
  const VideoTrackInfo video = manager_.Info().video[0];  // some containers count their frames in the scan
  std::lock_guard lock(mutex_);
  info_.video[0] = video;
}

void CFileSource::ReportIndex(ResultCode state) {
  owner_.Callbacks().file_index.Call(owner_.Handle(), [&](auto function, void* user) {
    function(owner_.Handle(), static_cast<int32_t>(state), user);
  });
}

// False when there are key frames already.
bool CFileSource::SetKeyFrames(CKeyFrameList list) {
  if (list.empty()) return true;
  auto shared = std::make_shared<const CKeyFrameList>(std::move(list));
  std::lock_guard lock(mutex_);
  if (key_frames_) return false;
  key_frames_ = std::move(shared);
  return true;
}

SharedKeyFrames CFileSource::KeyFrames() {
  std::lock_guard lock(mutex_);
  return key_frames_;
}

ResultCode CFileSource::CopyRefValues(size_t record_size, uint8_t* buffer, uint32_t* length) {
  if (!length) return TQ_ERR_PARAM;
  const SharedKeyFrames key_frames = KeyFrames();
  if (!key_frames) return TQ_ERR_ORDER;
  const auto needed = static_cast<uint32_t>(key_frames->size() * record_size);
  const bool fits = buffer && *length >= needed;
  *length = needed;
  if (!fits) return TQ_ERR_PARAM;
  WriteRefValues(*key_frames, record_size, buffer);
  return TQ_OK;
}

ResultCode CFileSource::GetRefValue(uint8_t* buffer, uint32_t* length) {
  return CopyRefValues(kRefValueSize, buffer, length);
}

ResultCode CFileSource::GetRefValueEx(uint8_t* buffer, uint32_t* length) {
  return CopyRefValues(kRefValueExSize, buffer, length);
}

ResultCode CFileSource::SetRefValue(const uint8_t* buffer, uint32_t length) {
  if (!buffer || length < kRefValueSize) return TQ_ERR_PARAM;
  return SetKeyFrames(ReadRefValues({buffer, length})) ? TQ_OK : TQ_ERR_ORDER;
}

ResultCode CFileSource::SetVideoTrackCnt(int32_t track) {
  video_track_ = track;
  return TQ_OK;
}

// --- reading and moving

std::shared_ptr<FileFeed> CFileSource::Feed() {
  std::lock_guard lock(mutex_);
  return feed_;
}

ResultCode CFileSource::ReadData() {
  const std::shared_ptr<FileFeed> feed = Feed();
  return feed ? feed->Step() : TQ_ERR_PARAM;
}

ResultCode CFileSource::ReadDataReverse() {
  const std::shared_ptr<FileFeed> feed = Feed();
  return feed && HasKeyFrameIndex() ? feed->StepBackwards() : TQ_ERR_ORDER;
}

ResultCode CFileSource::FetchData(SourceFetchRequest* request) {
  const std::shared_ptr<FileFeed> feed = Feed();
  return feed && request ? feed->Fetch(request) : TQ_ERR_PARAM;
}

ResultCode CFileSource::ResetBuffer() {
  if (const std::shared_ptr<FileFeed> feed = Feed()) feed->Reset();
  return TQ_OK;
}

ResultCode CFileSource::SetPosition(_TQ_POS_TYPE_ kind, const _TQ_POS_INFO_& place) {
  const std::shared_ptr<FileFeed> feed = Feed();
  if (!feed || kind > kPosAbsoluteTime) return TQ_ERR_PARAM;
  if (kind == kPosRatio) return feed->MoveTo(place.ratio);
  const SharedKeyFrames key_frames = KeyFrames();
  if (!key_frames) return kind != kPosAbsoluteTime && place.value == 0 ? feed->MoveTo(0.0f) : TQ_ERR_ORDER;
  if (kind == kPosAbsoluteTime && key_frames->back().time.year == 0)
    return TQ_ERR_NOT_SUPPORTED;  // a file without dates
  return feed->MoveTo((*key_frames)[FindKeyFrame(*key_frames, kind, place)]);
}

ResultCode CFileSource::SetBackPlayParams(_TQ_POS_TYPE_ kind, uint32_t value) {
  const std::shared_ptr<FileFeed> feed = Feed();
  const SharedKeyFrames key_frames = KeyFrames();
  if (!feed || !key_frames) return TQ_ERR_ORDER;
  const KeyFrameEntry& first = key_frames->front();
  const bool at_begin = value <= (kind == kPosTime ? first.time_ms : first.frame_number);
  feed->TurnRound(key_frames, at_begin ? 0 : 1 + FindKeyFrame(*key_frames, kind, value), value);
  return TQ_OK;
}

// --- questions

ResultCode CFileSource::GetMediaInfo(_TQ_MEDIA_INFO_* info) {
  if (!info) return TQ_ERR_PARAM;
  std::lock_guard lock(mutex_);
  *info = info_;
  return TQ_OK;
}

ResultCode CFileSource::GetPictureSize(uint32_t* width, uint32_t* height) {
  std::lock_guard lock(mutex_);
  if (width) *width = info_.width;
  if (height) *height = info_.height;
  return TQ_OK;
}

ResultCode CFileSource::GetPosition(_TQ_POS_TYPE_ kind, float* value) {
  if (!value || kind > kPosFrame) return TQ_ERR_PARAM;
  if (kind != kPosRatio) return TQ_ERR_NOT_SUPPORTED;
  const std::shared_ptr<FileFeed> feed = Feed();
  if (!feed) return TQ_ERR_ORDER;
  *value = feed->Progress();
  return TQ_OK;
}

bool CFileSource::LocateKeyFrame(_TQ_POS_TYPE_ kind, uint32_t value, KeyFrameLocation* found) {
  TQ_FRAME_POS key;
  if (!found || GetKeyFramePos(kind, value, &key) != TQ_OK) return false;
  found->kind = kind;
  found->value = kind == kPosTime ? key.time_ms : key.frame_number;
  found->distance = found->value > value ? found->value - value : value - found->value;
  return true;
}

ResultCode CFileSource::FindPosition(_TQ_POS_TYPE_ kind, uint32_t value, bool next, TQ_FRAME_POS* found) {
  if (!found || (kind != kPosTime && kind != kPosFrame)) return TQ_ERR_PARAM;
  const SharedKeyFrames key_frames = KeyFrames();
  if (!key_frames) return TQ_ERR_NOT_SUPPORTED;
  const size_t index = FindKeyFrame(*key_frames, kind, value) + next;
  if (index == key_frames->size()) return TQ_ERR_NO_KEY_FRAME;
  const KeyFrameEntry& entry = (*key_frames)[index];
  found->offset = entry.offset;
  found->frame_number = static_cast<uint32_t>(entry.frame_number);
  found->time_ms = static_cast<uint32_t>(entry.time_ms);
  return TQ_OK;
}

ResultCode CFileSource::GetKeyFramePos(_TQ_POS_TYPE_ kind, uint32_t value, TQ_FRAME_POS* found) {
  return FindPosition(kind, value, false, found);
}

ResultCode CFileSource::GetNextKeyFramePos(_TQ_POS_TYPE_ kind, uint32_t value, TQ_FRAME_POS* found) {
  return FindPosition(kind, value, true, found);
}

}  // namespace tessel
