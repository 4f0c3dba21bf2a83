// The video renderer's queries about the next picture and the last one shown, including snapshots. All are thread-safe.
#include <algorithm>

#include "render/capture.h"
#include "render/frame_information.h"
#include "render/video_display.h"

namespace tessel {
namespace {

constexpr uint32_t kAdditionalInfoKind = 1;  // the only supported kind

}  // namespace

uint32_t CVideoDisplay::StampOf(const PictureInfo& picture) const {
  return !IsLive() && picture.stream_flags == kFlagRunningTime ? picture.running_time_ms : picture.stamp_ms;
}

// Reads the next picture. If there is none, reads the last one shown, so that a clock can continue from it, and returns
// an error.
template <class Read>
ResultCode CVideoDisplay::LookAhead(Read read) {
  if (pictures_.ReadNext(read)) return TQ_OK;
  return pictures_.ReadShown(read) || pictures_.Exists() ? TQ_ERR_NO_ROOM : TQ_ERR_NO_OBJECT;
}

ResultCode CVideoDisplay::GetNextFrameStamp(uint32_t* stamp_ms) {
  return LookAhead([&](const FrameNode& frame) { *stamp_ms = StampOf(frame.record); });
}

ResultCode CVideoDisplay::GetNextFrameDistance(FrameDistance* distance) {
  const ResultCode result = LookAhead([&](const FrameNode& frame) {
    *distance = {frame.record.play_speed, frame.record.units_ms};
  });
  pictures_.ReadFollowing([&](const FrameNode& frame) { distance->following_stamp_ms = StampOf(frame.record); });
  return result;
}

ResultCode CVideoDisplay::GetNextFrameTime(_TQ_SYSTEM_TIME_* time) {
  if (pictures_.ReadNext([&](const FrameNode& frame) { *time = frame.record.time; })) return TQ_OK;
  return pictures_.Exists() ? TQ_ERR_NO_ROOM : TQ_ERR_NO_OBJECT;
}

ResultCode CVideoDisplay::GetLastFlaggedStamp(uint32_t* stamp_ms) {
  if (!stamp_ms) return TQ_ERR_PARAM;
  *stamp_ms = group_stamp_ms_;
  return TQ_OK;
}

ResultCode CVideoDisplay::GetCurrentFrameInfo(_TQ_FRAME_INFO_* info) {
  if (!info) return TQ_ERR_PARAM;
  return pictures_.ReadShown([&](const FrameNode& frame) { *info = DescribeFrame(frame); }) ? TQ_OK : TQ_ERR_ORDER;
}

ResultCode CVideoDisplay::GetNextFrameInfo(_TQ_FRAME_INFO_* info) {
  if (!info) return TQ_ERR_PARAM;
  const auto describe = [&](const FrameNode& frame) {
    *info = DescribeFrame(frame);
    info->stamp_ms = StampOf(frame.record);
    info->second_stamp_ms = info->time_zone_minutes = info->absolute_stamp_ms = 0;
  };
  return pictures_.ReadNext(describe) ? TQ_OK : TQ_ERR_ORDER;
}

ResultCode CVideoDisplay::GetStreamAdditionalInfo(uint32_t kind, uint8_t* buffer, uint32_t* length) {
  constexpr uint32_t kSize = sizeof(DecodedFrameRecord::additional_info);
  if (kind != kAdditionalInfoKind) return TQ_ERR_NOT_SUPPORTED;
  if (!length) return TQ_ERR_PARAM;
  if (!buffer || *length < kSize) {
    *length = kSize;
    return TQ_ERR_PARAM;
  }
  if (!pictures_.Exists()) return TQ_ERR_PARAM;
  const auto copy = [&](const FrameNode& frame) {
    std::ranges::copy(frame.record.additional_info, buffer);
    *length = kSize;
  };
  return pictures_.ReadShown(copy) ? TQ_OK : TQ_ERR_ORDER;
}

ResultCode CVideoDisplay::TakeSnapshot(_TQ_RECT_* rect, Snapshot* snapshot) {
  ResultCode result = TQ_ERR_ORDER;
  pictures_.ReadShown([&](const FrameNode& frame) { result = snapshot->Take(frame, rect); });
  return result;
}

ResultCode CVideoDisplay::GetPictureData(const PictureRequest& request) {
  Snapshot snapshot;
  if (const ResultCode result = TakeSnapshot(nullptr, &snapshot); result != TQ_OK) return result;
  // A JPEG buffer must be as large as the decoded picture, even if the JPEG itself is smaller.
  if (request.format == kPictureJpeg && request.length && *request.length < snapshot.picture().length) {
    return TQ_ERR_BUFFER_SMALL;
  }
  const SnapshotPicture& picture = snapshot.picture();
  snapshot_overlay_.DrawOverlayIntoPicture(snapshot.data(), picture.width, picture.height, picture.colours);
  return snapshot.Encode(request);
}

ResultCode CVideoDisplay::GetPictureFile(_TQ_PICTURE_ format, int32_t quality, const char* path) {
  if (!path) return TQ_ERR_ORDER;
  Snapshot snapshot;
  const ResultCode result = TakeSnapshot(nullptr, &snapshot);
  return result == TQ_OK ? snapshot.Save(format, quality, path) : result;
}

ResultCode CVideoDisplay::GetCropPictureData(_TQ_PICTURE_ format, int32_t quality, TQ_CROP_PIC_INFO* info) {
  if (!info) return TQ_ERR_PARAM;
  Snapshot snapshot;
  if (const ResultCode result = TakeSnapshot(info->rect, &snapshot); result != TQ_OK) return result;
  info->width = snapshot.picture().width;
  info->height = snapshot.picture().height;
  const ResultCode result = snapshot.Encode({format, quality, info->buffer, &info->buffer_size});
  if (result == TQ_OK) info->picture_size = info->buffer_size;
  return result;
}

}  // namespace tessel
