// Positions: the source jumps to the key frame before the place, frames are decoded on the caller's thread until the
// wanted one comes out, and pump and display go on from there.
#include <algorithm>
#include <cmath>
#include <ctime>

#include "core/player/control.h"
#include "core/player/frame_reader.h"

namespace tessel {
namespace {

// Seconds since 1970 of a local time; 0 for years that recordings cannot have.
uint32_t SecondsOf(const _TQ_SYSTEM_TIME_& time) {
  if (time.year < 2010 || time.year > 2099) return 0;
  std::tm local{};
  local.tm_year = time.year - 1900;
  local.tm_mon = time.month - 1;
  local.tm_mday = time.day;
  local.tm_hour = time.hour;
  local.tm_min = time.minute;
  local.tm_sec = time.second;
  local.tm_isdst = -1;
  return static_cast<uint32_t>(std::mktime(&local));
}

}  // namespace

// First frame number and extent of the file's picture track.
bool CPlayer::FileRange(uint32_t* first_frame, uint32_t* frames, uint32_t* duration_ms) {
  _TQ_MEDIA_INFO_ info;
  const std::shared_ptr<ISource> source = source_.Get();
  if (!source || source->GetMediaInfo(&info) != TQ_OK || info.video_tracks == 0) return false;
  const VideoTrackInfo& video = info.video[0];
  *first_frame = static_cast<uint32_t>(video.first_frame);
  *frames = static_cast<uint32_t>(std::max<int64_t>(1, static_cast<int64_t>(video.last_frame - video.first_frame) + 1));
  *duration_ms = static_cast<uint32_t>(video.last_time_ms - video.first_time_ms);
  return true;
}

ResultCode CPlayer::SetPlayPosition(_TQ_POS_TYPE_ kind, const _TQ_POS_INFO_& place) {
  if (IsIdle()) return TQ_ERR_ORDER;
  if (!IsFile()) return TQ_ERR_NOT_SUPPORTED;
  Target target;
  if (const ResultCode result = ToTarget(kind, place, &target); result != TQ_OK) return result;
  const Control control(*this, Control::kBothTurns);
  return control ? MoveTo(kind, place, target) : TQ_ERR_ORDER;
}

// Checks the place and says what to look for. A ratio of a file with an index is a frame number.
ResultCode CPlayer::ToTarget(_TQ_POS_TYPE_ kind, const _TQ_POS_INFO_& place, Target* target) {
  const std::shared_ptr<ISource> source = source_.Get();
  if (!source) return TQ_ERR_NO_OBJECT;
  uint32_t first = 0, frames = 1, duration_ms = 0;
  const bool known = FileRange(&first, &frames, &duration_ms);
  const bool indexed = source->HasKeyFrameIndex();
  if (!indexed && Format() == kFormatMp4) return TQ_ERR_NOT_SUPPORTED;
  switch (kind) {
    case kPosRatio:
      if (!(place.ratio >= 0.0f && place.ratio <= 1.0f)) return TQ_ERR_PARAM;
      *target = {kPosFrame, static_cast<uint32_t>(static_cast<double>(frames - 1) * place.ratio)};
      if (!indexed) target->kind = kPosRatio;
      return TQ_OK;
    case kPosTime:
      if (!known || place.value > duration_ms) return TQ_ERR_PARAM;
      *target = {kPosTime, place.value};
      return TQ_OK;
    case kPosFrame:
      if (!known || place.value >= frames) return TQ_ERR_PARAM;
      *target = {kPosFrame, place.value};
      return TQ_OK;
    case kPosAbsoluteTime:
      *target = {kPosAbsoluteTime, SecondsOf(place.time)};
      return indexed ? TQ_OK : TQ_ERR_ORDER;
  }
  return TQ_ERR_PARAM;
}

// Expects both turns.
ResultCode CPlayer::MoveTo(_TQ_POS_TYPE_, const _TQ_POS_INFO_& place, const Target& target) {
  const std::shared_ptr<ISource> source = source_.Get();
  if (!source) return TQ_ERR_NO_OBJECT;
  _TQ_POS_INFO_ where = place;
  _TQ_POS_TYPE_ kind = target.kind;
  uint32_t first = 0, frames = 1, duration_ms = 0;
  FileRange(&first, &frames, &duration_ms);
  if (kind == kPosFrame) where.value = target.value + first;
  if (kind == kPosTime || kind == kPosAbsoluteTime) where.value = target.value;
  if (!source->HasKeyFrameIndex() && kind != kPosRatio) {  // a guess by bytes is all there is
    where.ratio = kind == kPosFrame ? static_cast<float>(target.value) / static_cast<float>(std::max(1u, frames - 1))
                                    : static_cast<float>(target.value) / static_cast<float>(std::max(1u, duration_ms));
    kind = kPosRatio;
  }
  if (const ResultCode result = source->SetPosition(kind, where); result != TQ_OK) return result;
  ResetStages();

  TQ_FRAME_POS key;
  if ((kind == kPosFrame || kind == kPosTime) && source->GetKeyFramePos(kind, where.value, &key) == TQ_OK) {
    if (const std::shared_ptr<ISplitter> splitter = splitter_.Need(0)) {
      splitter->SetNextFrame(key.frame_number - first, key.time_ms);
    }
  }
  const ResultCode result = DecodeTo(target);
  if (result == TQ_OK) ShowNext();
  end_reported_ = false;
  resync_ = true;
  if (state_ == kReverse) return StartReverse();
  return result;
}

// Decodes from where the source stands until the target comes out; it becomes the head of the display queue.
ResultCode CPlayer::DecodeTo(const Target& target) {
  FrameReader reader(source_, splitter_, decoder_, Format() == kFormatMp4);
  DecodedUnit picture;
  std::vector<uint8_t> best;  // the last picture before the target, shown when the file ends before it
  DecodedFrameRecord best_record;
  for (;;) {
    const ResultCode result = reader.Next(&picture);
    if (result != TQ_OK) {
      if (best.empty()) return result;
      renderer_.Call(kPinVideo, TQ_ERR_NO_OBJECT, &IRenderer::PutFrame, best.data(), static_cast<uint32_t>(best.size()),
                     nullptr, 0u, best_record);
      return TQ_OK;
    }
    const DecodedFrameRecord& record = picture.record;
    const uint32_t interval_ms = FrameIntervalMs(record.frame_rate);
    const bool reached = target.kind == kPosFrame  ? record.frame_number >= target.value
                         : target.kind == kPosTime ? record.stamp_ms + interval_ms > target.value
                                                   : true;
    if (reached) {
      return renderer_.Call(kPinVideo, TQ_ERR_NO_OBJECT, &IRenderer::PutFrame, picture.data, picture.length, nullptr,
                            0u, record);
    }
    best.assign(picture.data, picture.data + picture.length);
    best_record = record;
    best_record.watermark = {};
  }
}

ResultCode CPlayer::GetCurrentFrameInfo(_TQ_FRAME_INFO_* info) {
  if (!info) return TQ_ERR_PARAM;
  if (IsIdle()) return TQ_ERR_ORDER;
  const ResultCode result = renderer_.Call(kPinVideo, TQ_ERR_NO_OBJECT, &IRenderer::GetCurrentFrameInfo, info);
  if (result == TQ_OK || !IsFile()) return result;
  const std::shared_ptr<ISource> source = source_.Get();
  if (!source || source->GetPictureSize(&info->width, &info->height) != TQ_OK) info->width = 352, info->height = 288;
  if (info->width == 704 && (info->height == 240 || info->height == 288)) info->height *= 2;
  return TQ_OK;
}

ResultCode CPlayer::GetPlayPosition(_TQ_POS_TYPE_ kind, _TQ_POS_INFO_* place) {
  if (!place) return TQ_ERR_PARAM;
  if (kind > kPosFrame) return TQ_ERR_NOT_SUPPORTED;
  if (kind == kPosRatio && !IsFile()) {
    place->ratio = -1.0f;
    return TQ_ERR_NOT_SUPPORTED;
  }
  _TQ_FRAME_INFO_ info;
  if (const ResultCode result = GetCurrentFrameInfo(&info); result != TQ_OK) return result;
  if (kind != kPosRatio) {
    place->value = kind == kPosTime ? info.stamp_ms : info.frame_number;
    return TQ_OK;
  }
  uint32_t first = 0, frames = 1, duration_ms = 0;
  FileRange(&first, &frames, &duration_ms);
  if (frames <= 1) {
    const std::shared_ptr<ISource> source = source_.Get();
    return source ? source->GetPosition(kPosRatio, &place->ratio) : TQ_ERR_NO_OBJECT;
  }
  if (end_reported_) {
    place->ratio = IsReverse() ? 0.0f : 1.0f;
  } else {
    place->ratio = static_cast<float>((uint64_t{info.frame_number} + 1) * 100 / frames) / 100.0f;
  }
  return TQ_OK;
}

ResultCode CPlayer::GetKeyFramePos(_TQ_POS_TYPE_ kind, uint32_t value, TQ_FRAME_POS* found) {
  const std::shared_ptr<ISource> source = source_.Get();
  if (!source) return TQ_ERR_NO_OBJECT;
  return source->HasKeyFrameIndex() ? source->GetKeyFramePos(kind, value, found) : TQ_ERR_ORDER;
}

ResultCode CPlayer::GetNextKeyFramePos(_TQ_POS_TYPE_ kind, uint32_t value, TQ_FRAME_POS* found) {
  const std::shared_ptr<ISource> source = source_.Get();
  if (!source) return TQ_ERR_NO_OBJECT;
  return source->HasKeyFrameIndex() ? source->GetNextKeyFramePos(kind, value, found) : TQ_ERR_ORDER;
}

ResultCode CPlayer::FrameForward() {
  if (IsIdle()) return TQ_ERR_ORDER;
  const Control control(*this, Control::kDisplay);
  if (!control) return TQ_ERR_ORDER;
  const PlayState state = state_;
  if (IsFile()) {
    _TQ_FRAME_INFO_ info;
    uint32_t first = 0, frames = 0, duration_ms = 0;
    if (GetCurrentFrameInfo(&info) == TQ_OK && FileRange(&first, &frames, &duration_ms) && frames > 1 &&
        info.frame_number == (IsReverse() ? 0 : frames - 1)) {
      return TQ_ERR_NO_OBJECT;
    }
  }
  if (state == kPlaying || state == kReverse) resume_state_ = state;
  display_active_ = false;
  SilenceForNow(true);
  state_ = kSteppingForward;
  link_.bell.Ring();
  resync_ = true;
  for (;;) {
    const uint64_t seen = link_.bell.Look();
    uint32_t pictures = 0;
    renderer_.Call(kPinVideo, TQ_OK, &IRenderer::GetBufferValue, kBufferVideoRemain, &pictures);
    if (pictures != 0) return ShowNext();
    // Inside a callback of the pump no picture can come while this thread waits for it.
    if (end_reported_ || state_ == kStopped || !decoder_.Get(kPinVideo) || InCallback::Of(this)) return TQ_ERR_ORDER;
    {
      PortLock::Waits lends;
      link_.bell.Wait(seen, std::chrono::milliseconds(10));
    }
    if (!IsFile() && link_.bell.Look() == seen) return TQ_ERR_NEED_DATA;
  }
}

ResultCode CPlayer::FrameBackward() {
  if (!IsFile()) return TQ_ERR_NOT_SUPPORTED;
  const std::shared_ptr<ISource> source = source_.Get();
  if (IsIdle() || !source || !source->HasKeyFrameIndex()) return TQ_ERR_ORDER;
  const Control control(*this, Control::kBothTurns);
  if (!control) return TQ_ERR_ORDER;
  _TQ_FRAME_INFO_ info;
  if (const ResultCode result = GetCurrentFrameInfo(&info); result != TQ_OK) return result;
  const bool reverse = IsReverse();
  uint32_t first = 0, frames = 1, duration_ms = 0;
  FileRange(&first, &frames, &duration_ms);
  if (info.frame_number == (reverse ? frames - 1 : 0)) return TQ_ERR_NO_OBJECT;
  const Target target{kPosFrame, reverse ? info.frame_number + 1 : info.frame_number - 1};
  const PlayState state = state_;
  state_ = kSteppingBackward;
  const ResultCode result = MoveTo(kPosFrame, {}, target);
  if (result != TQ_OK) {
    state_ = state;
    return result;
  }
  if (state == kPlaying || state == kReverse) resume_state_ = state;
  display_active_ = false;
  SilenceForNow(true);
  return TQ_OK;
}

}  // namespace tessel
