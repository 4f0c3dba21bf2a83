// Reverse play: the source hands on one group of pictures after the other backwards, each group forwards, and the
// renderer turns each one round.
#include <algorithm>

#include "core/player/control.h"

namespace tessel {
namespace {

constexpr uint32_t kPlayToLimit = 4;  // decode up to a stamp
constexpr uint32_t kPlayOn = 2;

}  // namespace

ResultCode CPlayer::BackPlay() {
  if (decode_engine_ == 1 || !IsFile()) return TQ_ERR_NOT_SUPPORTED;
  if (IsIdle()) return TQ_ERR_ORDER;
  if (state_ == kReverse) return SetPlaySpeed(1);
  if (state_ == kPaused && resume_state_ == kReverse) {
    const ResultCode result = Resume();
    SetPlaySpeed(1);
    return result;
  }
  const Control control(*this, Control::kBothTurns);
  return control ? StartReverse() : TQ_ERR_ORDER;
}

// Expects both turns. Goes on backwards from the picture that is shown.
ResultCode CPlayer::StartReverse() {
  const std::shared_ptr<ISource> source = source_.Get();
  _TQ_FRAME_INFO_ info;
  if (!source || GetCurrentFrameInfo(&info) != TQ_OK) return TQ_ERR_NO_OBJECT;
  const _TQ_POS_TYPE_ kind = Format() == kFormatMp4 ? kPosFrame : kPosTime;
  uint32_t first = 0, frames = 1, duration_ms = 0;
  FileRange(&first, &frames, &duration_ms);
  const uint32_t place = kind == kPosFrame ? info.frame_number + first : info.stamp_ms;
  KeyFrameLocation key;
  if (!source->LocateKeyFrame(kind, place, &key)) return TQ_ERR_NO_OBJECT;
  if (renderer_.Call(kPinVideo, TQ_OK, &IRenderer::EnableReverseCache, true) != TQ_OK) return TQ_ERR_NO_OBJECT;
  ResetStages();

  const uint32_t start_ms =
      kind == kPosTime ? key.value : info.stamp_ms - std::min(info.stamp_ms, key.distance * info.frame_interval_ms);
  splitter_.SetPlayMode(kPlayToLimit, start_ms, info.stamp_ms - start_ms);
  decoder_.Call(kPinVideo, TQ_OK, &IDecoder::SetPlayMode, kPlayToLimit, start_ms, info.stamp_ms - start_ms);
  source->SetBackPlayParams(kind, place);

  if (state_ == kPlaying || state_ == kSteppingForward || state_ == kSteppingBackward || state_ == kPaused) {
    state_ = kReverse;
  }
  end_reported_ = false;
  display_active_ = true;
  resync_ = true;
  return SetPlaySpeed(1);
}

ResultCode CPlayer::ReverseToForward() {
  const Control control(*this, Control::kBothTurns);
  if (!control) return TQ_ERR_ORDER;
  _TQ_FRAME_INFO_ info;
  if (const ResultCode result = GetCurrentFrameInfo(&info); result != TQ_OK) return result;
  renderer_.Call(kPinVideo, TQ_OK, &IRenderer::EnableReverseCache, false);
  splitter_.SetPlayMode(kPlayOn, 0, 0);
  decoder_.Call(kPinVideo, TQ_OK, &IDecoder::SetPlayMode, kPlayOn, 0u, 0u);
  resume_state_ = kPlaying;
  state_ = kPlaying;
  const ResultCode result = MoveTo(kPosFrame, {}, {kPosFrame, info.frame_number});
  display_active_ = true;
  SetPlaySpeed(1);
  return result;
}

}  // namespace tessel
