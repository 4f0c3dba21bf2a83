#include "core/module/source_module.h"

#include "core/module/factories.h"

namespace tessel {
namespace {

constexpr uint32_t kSmallestBuffer = 51200;
constexpr uint32_t kLargestBuffer = 102400000;

// What a file needs, whatever was set for streams; 0 keeps the setting.
uint32_t FileBufferSize(ISource& source) {
  _TQ_MEDIA_INFO_ info;
  if (!source.IsFileSource() || source.GetMediaInfo(&info) != TQ_OK) return 0;
  switch (info.system_format) {
    case kFormatOwn:
      return 0x100000;
    case kFormatProgramStream:
    case kFormatTransportStream:
      return 144384;
    default:
      return 0;
  }
}

}  // namespace

std::shared_ptr<ISource> CSource::Get() {
  std::lock_guard lock(mutex_);
  return source_;
}

ResultCode CSource::OpenFile(const char* path, bool* opened) {
  if (!path) return TQ_ERR_PARAM;
  std::shared_ptr<ISource> source;
  {
    std::lock_guard lock(mutex_);
    if (!source_) {
      source_ = MakeFileSource(*this);
      if (!source_) return TQ_ERR_ALLOC;
      if (settings_.video_track >= 0) source_->SetVideoTrackCnt(settings_.video_track);
      if (settings_.audio_track >= 0) source_->SetAudioTrackCnt(settings_.audio_track);
    }
    source = source_;
  }
  return source->OpenFile(path, opened);
}

ResultCode CSource::OpenStream(const uint8_t* header, uint32_t length, bool* opened) {
  if (Callbacks().file_index.IsSet()) return TQ_ERR_NO_OBJECT;  // a stream has no index to report
  std::shared_ptr<ISource> source;
  {
    std::lock_guard lock(mutex_);
    if (!source_) source_ = MakeStreamSource(*this);
    if (!source_) return TQ_ERR_ALLOC;
    source = source_;
  }
  return source->OpenStream(header, length, opened);
}

void CSource::Close() {
  std::shared_ptr<ISource> source;
  {
    std::lock_guard lock(mutex_);
    source = std::move(source_);
  }
  if (source) source->Close();  // may end an index thread, which asks its owner
  std::lock_guard lock(mutex_);
  buffer_.reset();
  settings_ = {};
}

std::shared_ptr<CStreamBuffer> CSource::StreamBuffer(uint32_t channel) {
  std::lock_guard lock(mutex_);
  if (channel != 0) return nullptr;
  if (!buffer_) {
    const uint32_t file_size = source_ ? FileBufferSize(*source_) : 0;
    buffer_ = MakeStreamBuffer(file_size ? file_size : settings_.buffer_size);
  }
  return buffer_;
}

ResultCode CSource::SetBufferSize(uint32_t bytes) {
  if (bytes < kSmallestBuffer || bytes > kLargestBuffer) return TQ_ERR_PARAM;
  std::shared_ptr<ISource> source;
  {
    std::lock_guard lock(mutex_);
    settings_.buffer_size = bytes;
    source = source_;
  }
  return source ? source->SetBufferValue(kBufferSource, bytes) : TQ_OK;
}

ResultCode CSource::SetVideoTrack(int32_t track) {
  std::lock_guard lock(mutex_);
  settings_.video_track = track;
  return source_ ? source_->SetVideoTrackCnt(track) : TQ_OK;
}

ResultCode CSource::SetAudioTrack(int32_t track) {
  std::lock_guard lock(mutex_);
  settings_.audio_track = track;
  return source_ ? source_->SetAudioTrackCnt(track) : TQ_OK;
}

}  // namespace tessel
