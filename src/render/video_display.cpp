#include "render/video_display.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "render/capture.h"
#include "render/frame_information.h"

namespace tessel {
namespace {

constexpr uint32_t kTypeText = 4;  // of private data that is drawn
constexpr uint32_t kTypeOverlay = 8;
constexpr uint32_t kMostOverlayBytes = 0x200000;

std::shared_ptr<const OverlayPicture> CopyOverlay(const PrivateInfo& info) {
  const ByteSpan pixels = PassingData(info, kSectionOverlayPicture);
  const PrivateInfoRecord::OverlayPicture& section = info.record.overlay_picture;
  const auto picture = std::make_shared<OverlayPicture>();
  picture->width = section.words[2];
  picture->height = section.words[3];
  picture->left = section.values[0];
  picture->top = section.values[1];
  if (picture->width == 0 || picture->height == 0 || pixels.empty()) return nullptr;
  picture->pixels.assign(pixels.begin(), pixels.begin() + std::min<size_t>(pixels.size(), kMostOverlayBytes));
  return picture;
}

}  // namespace

CVideoDisplay::CVideoDisplay(IStageOwner& owner, uint32_t)
    : owner_(owner), displays_{CD3DDisplay(owner, 0), {owner, 1}, {owner, 2}, {owner, 3}} {}

ResultCode CVideoDisplay::InputData(const uint8_t* data, uint32_t size, const UnitInfo& info) {
  const auto* const record = InfoAs<DecodedFrameRecord>(info);
  if (!record) return TQ_ERR_PARAM;
  if (record->kind != kKindPicture) return TQ_ERR_NOT_SUPPORTED;
  if (drop_layered_.exchange(false) && (record->stream_flags & kFlagLayered) != 0 && !pictures_.IsReverse()) {
    return TQ_OK;
  }
  const ResultCode result = pictures_.Put(data, size, *record);
  // The shortest queue is for those who want the newest picture at once.
  const bool drops = stream_time_mode_ == 0 && pictures_.GetNodeCount() == 1;
  return result == TQ_ERR_NO_ROOM && drops ? TQ_OK : result;
}

ResultCode CVideoDisplay::InputPrivateData(const uint8_t* data, uint32_t size, const DecodedFrameRecord& record) try {
  if (!data || size == 0 || record.kind != kKindPrivate) return TQ_ERR_PARAM;
  if (record.delivery == kPrivateRaw) {
    pictures_.PutWatermark({data, size}, record.stamp_ms);
    return TQ_OK;
  }
  if (size < sizeof(PrivateInfoRecord)) return TQ_ERR_PARAM;
  const auto& info = *reinterpret_cast<const PrivateInfoRecord*>(data);
  if (record.delivery == kPrivateText) {
    std::lock_guard lock(extras_mutex_);
    if ((info.mask & kSectionText) != 0) extras_.text = info.text;
    return TQ_OK;
  }
  if (record.delivery == kPrivateOverlayPicture) {
    if ((info.mask & kSectionOverlayPicture) == 0) return TQ_OK;
    auto overlay = CopyOverlay(*reinterpret_cast<const PrivateInfo*>(data));
    std::lock_guard lock(extras_mutex_);
    extras_.overlay = std::move(overlay);
    return TQ_OK;
  }
  return pictures_.PutPrivateInfo(info, record.stamp_ms);
} catch (const std::bad_alloc&) {
  return TQ_ERR_ALLOC;
}

ResultCode CVideoDisplay::PutFrame(const uint8_t* data, uint32_t size, const uint8_t* private_data,
                                   uint32_t private_size, const DecodedFrameRecord& record) {
  const bool has_private = private_data && private_size != 0xFFFFFFFF;
  return pictures_.PutFound(data, size, has_private ? ByteSpan{private_data, private_size} : ByteSpan{}, record);
}

ResultCode CVideoDisplay::PumpOutput() { return pictures_.Flush(); }

ResultCode CVideoDisplay::SetBufferValue(_TQ_BUFFER_ kind, uint32_t value) {
  return kind == kBufferVideo ? pictures_.SetNodeCount(value) : TQ_ERR_PARAM;
}

ResultCode CVideoDisplay::GetBufferValue(_TQ_BUFFER_ kind, uint32_t* value) {
  if (!value || (kind != kBufferVideo && kind != kBufferVideoRemain)) return TQ_ERR_PARAM;
  *value = kind == kBufferVideo ? pictures_.GetNodeCount() : pictures_.GetWaiting();
  return TQ_OK;
}

ResultCode CVideoDisplay::ResetBuffer(_TQ_BUFFER_ kind) {
  if (kind != kBufferVideo) return TQ_ERR_PARAM;
  pictures_.Reset();
  reported_interval_ms_ = 0;
  return TQ_OK;
}

ResultCode CVideoDisplay::Reset() {
  ResetBuffer(kBufferVideo);
  pictures_.ClearShown();
  pictures_.SetReverse(false);
  regions_.Clear();
  for (CD3DDisplay& display : displays_) display.Release();
  pacing_.Restart();
  group_stamp_ms_ = 0xFFFFFFFF;
  shown_width_ = shown_height_ = 0;
  std::lock_guard lock(extras_mutex_);
  extras_ = {};
  return TQ_OK;
}

ResultCode CVideoDisplay::ClearShownFrame() {
  pictures_.ClearShown();
  return TQ_OK;
}

ResultCode CVideoDisplay::SetStopped(bool stopped) {
  drop_layered_ = stopped;
  return TQ_OK;
}

ResultCode CVideoDisplay::GetQueueCounts(uint32_t* used, uint32_t* free) {
  if (!used || !free) return TQ_ERR_PARAM;
  pictures_.GetCounts(used, free);
  return TQ_OK;
}

ResultCode CVideoDisplay::EnableReverseCache(bool on) {
  pictures_.SetReverse(on);
  return TQ_OK;
}

ResultCode CVideoDisplay::SetStreamTimeMode(uint32_t mode) {
  const int32_t signed_mode = static_cast<int32_t>(mode);
  if (signed_mode > 1) return TQ_ERR_PARAM;
  stream_time_mode_ = signed_mode;
  return TQ_OK;
}

ResultCode CVideoDisplay::SetRegionWindow(WindowHandle window, uint32_t region) {
  return regions_.SetWindow(window, region);
}
ResultCode CVideoDisplay::SetRegionActive(uint32_t region, bool active) { return regions_.SetActive(region, active); }
ResultCode CVideoDisplay::SetVideoDisplayRegion(const _TQ_RECT_* rect, uint32_t region) {
  return regions_.SetPart(rect, region);
}
ResultCode CVideoDisplay::SetVideoEffect(uint32_t effect, int32_t value, uint32_t region) {
  return regions_.SetEffect(effect, value, region);
}
ResultCode CVideoDisplay::SetRotateAngle(uint32_t region, int32_t code) { return regions_.SetRotation(region, code); }
ResultCode CVideoDisplay::SetDisplayType(uint32_t type) { return regions_.SetDisplayType(type); }
ResultCode CVideoDisplay::SetDecodeEngine(uint32_t engine) { return engine == 0 ? TQ_OK : TQ_ERR_NOT_SUPPORTED; }

ResultCode CVideoDisplay::RenderPrivateData(uint32_t types, bool on) {
  std::lock_guard lock(extras_mutex_);
  if ((types & kTypeText) != 0) extras_.texts_on = on;
  if ((types & kTypeOverlay) != 0) extras_.overlay_on = on;
  return (types & ~(kTypeText | kTypeOverlay)) == 0 ? TQ_OK : TQ_ERR_NOT_SUPPORTED;
}

uint32_t CVideoDisplay::StampOf(const PictureInfo& picture) const {
  return stream_time_mode_ != 0 && picture.stream_flags == kFlagRunningTime ? picture.running_time_ms
                                                                            : picture.stamp_ms;
}

// Without a next picture the last one answers, so that a clock can go on from it.
ResultCode CVideoDisplay::GetNextFrameStamp(uint32_t* stamp_ms) {
  const auto read = [&](const FrameNode& frame) { return *stamp_ms = StampOf(frame.record), TQ_OK; };
  if (pictures_.ReadNext(TQ_ERR_NO_ROOM, read) == TQ_OK) return TQ_OK;
  pictures_.ReadShown(TQ_ERR_NO_ROOM, read);
  return TQ_ERR_NO_ROOM;
}

ResultCode CVideoDisplay::GetNextFrameRate(float* rate) {
  const auto read = [&](const FrameNode& frame) { return *rate = frame.record.play_speed, TQ_OK; };
  if (pictures_.ReadNext(TQ_ERR_NO_ROOM, read) == TQ_OK) return TQ_OK;
  pictures_.ReadShown(TQ_ERR_NO_ROOM, read);
  return TQ_ERR_NO_ROOM;
}

ResultCode CVideoDisplay::GetNextFrameTime(_TQ_SYSTEM_TIME_* time) {
  return pictures_.ReadNext(TQ_ERR_NO_ROOM, [&](const FrameNode& frame) { return *time = frame.record.time, TQ_OK; });
}

ResultCode CVideoDisplay::GetLastFlaggedStamp(uint32_t* stamp_ms) {
  if (!stamp_ms) return TQ_ERR_PARAM;
  *stamp_ms = group_stamp_ms_;
  return TQ_OK;
}

ResultCode CVideoDisplay::GetCurrentFrameInfo(_TQ_FRAME_INFO_* info) {
  if (!info) return TQ_ERR_PARAM;
  return pictures_.ReadShown(TQ_ERR_ORDER, [&](const FrameNode& frame) { return *info = DescribeFrame(frame), TQ_OK; });
}

ResultCode CVideoDisplay::GetNextFrameInfo(_TQ_FRAME_INFO_* info) {
  if (!info) return TQ_ERR_PARAM;
  return pictures_.ReadNext(TQ_ERR_ORDER, [&](const FrameNode& frame) {
    *info = DescribeFrame(frame);
    info->stamp_ms = StampOf(frame.record);
    return TQ_OK;
  });
}

ResultCode CVideoDisplay::GetStreamAdditionalInfo(uint32_t kind, uint8_t* buffer, uint32_t* length) {
  constexpr uint32_t kSize = sizeof(DecodedFrameRecord::additional_info);
  if (kind != 1) return TQ_ERR_NOT_SUPPORTED;
  if (!length) return TQ_ERR_PARAM;
  const bool fits = buffer && *length >= kSize;
  *length = kSize;
  if (!fits) return TQ_ERR_PARAM;
  return pictures_.ReadShown(TQ_ERR_ORDER, [&](const FrameNode& frame) {
    std::memcpy(buffer, frame.record.additional_info, kSize);
    return TQ_OK;
  });
}

ResultCode CVideoDisplay::GetPictureData(const PictureRequest& request) {
  Snapshot snapshot;
  const auto take = [&](const FrameNode& frame) { return snapshot.Take(frame, nullptr); };
  if (const ResultCode result = pictures_.ReadShown(TQ_ERR_ORDER, take); result != TQ_OK) return result;
  // Callers size their buffer by this rule, whatever a picture comes to.
  if (request.format == kPictureJpeg && request.length && *request.length < snapshot.Size()) return TQ_ERR_BUFFER_SMALL;
  return snapshot.Encode(request);
}

ResultCode CVideoDisplay::GetPictureFile(_TQ_PICTURE_ format, int32_t quality, const char* path) {
  if (!path) return TQ_ERR_ORDER;
  Snapshot snapshot;
  const auto take = [&](const FrameNode& frame) { return snapshot.Take(frame, nullptr); };
  const ResultCode result = pictures_.ReadShown(TQ_ERR_ORDER, take);
  return result == TQ_OK ? snapshot.Save(format, quality, path) : result;
}

ResultCode CVideoDisplay::GetCropPictureData(_TQ_PICTURE_ format, int32_t quality, TQ_CROP_PIC_INFO* info) {
  if (!info) return TQ_ERR_PARAM;
  Snapshot snapshot;
  const auto take = [&](const FrameNode& frame) { return snapshot.Take(frame, info->rect); };
  if (const ResultCode result = pictures_.ReadShown(TQ_ERR_ORDER, take); result != TQ_OK) return result;
  uint32_t length = info->buffer_size;
  const ResultCode result = snapshot.Encode({format, quality, info->buffer, &length});
  if (result != TQ_OK) return result;
  info->picture_size = length;
  info->width = snapshot.Width();
  info->height = snapshot.Height();
  return TQ_OK;
}

}  // namespace tessel
