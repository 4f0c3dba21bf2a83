#include "core/player/motion_flow.h"

#include <algorithm>
#include <new>
#include <utility>

#include "picture/image_utils.h"

namespace tessel {
namespace {

constexpr float kSlowestRate = 15, kFastestRate = 30;
constexpr uint32_t kSmallWidth = 352, kSmallHeight = 240;  // only larger pictures are interpolated

MotionFlowPlanes PlanesOf(const DecodedFrameRecord& record) {
  const Yv12Layout layout(record.width, record.height);
  uint8_t* const picture = const_cast<uint8_t*>(record.storage.get());  // the engine writes only the computed picture
  return {picture, {picture + layout.cr, picture + layout.cb}};
}

bool Follows(const DecodedFrameRecord& earlier, const DecodedFrameRecord& later) {
  return later.frame_number == earlier.frame_number + 1 && later.width == earlier.width &&
         later.height == earlier.height && later.colours == earlier.colours;
}

}  // namespace

// The computed picture is half a frame interval later than the earlier one, but never past the middle between the two,
// because some streams state a wrong frame rate.
DecodedFrameRecord HalfwayRecord(const DecodedFrameRecord& earlier, const DecodedFrameRecord& later) {
  DecodedFrameRecord record = later;
  record.computed = true;
  record.play_can_begin = false;
  record.watermark = {};
  record.storage = nullptr;
  record.frame_rate = 2 * later.frame_rate;
  const auto half_interval_ms = static_cast<int32_t>(FrameIntervalMs(2 * earlier.frame_rate));
  for (const auto stamp : {&PictureInfo::stamp_ms, &PictureInfo::second_stamp_ms, &PictureInfo::absolute_stamp_ms,
                           &PictureInfo::running_time_ms}) {
    const auto step_ms = static_cast<int32_t>(later.*stamp - earlier.*stamp);
    record.*stamp = earlier.*stamp + std::clamp(step_ms / 2, 0, half_interval_ms);
  }
  record.time = earlier.time;
  if (later.time != earlier.time) AdvanceSystemTime(record.stamp_ms - earlier.stamp_ms, &record.time);
  return record;
}

bool MotionFlowThread::StartMotionFlowThread() {
  work_ = Work{};
  if (!loop_.Start("motion flow", [this] { return MotionFlowLoop(); })) {
    work_.reset();
    return false;
  }
  chain_.renderer.SetMotionFlowMode(true);
  return true;
}

void MotionFlowThread::StopMotionFlow() {
  loop_.Stop();
  work_.reset();
  chain_.renderer.SetMotionFlowMode(false);
}

// Each step queues only one picture, because the shortest display queue never has room for two.
Ms MotionFlowThread::MotionFlowLoop() {
  const Turn::Step step(turn_);
  DivertedPicture picture;
  if (!step || !chain_.renderer.PeekDiverted(&picture)) return kUntilRung;
  if (picture.first) work_->earlier.reset();

  if (std::exchange(work_->halfway_queued, false) && work_->earlier) {
    chain_.renderer.PassDiverted(2 * picture.record.frame_rate);
  } else if (MotionFlowInterpolate(picture.record)) {
    work_->halfway_queued = true;
  } else {
    MOTIONFLOW_Destroy(work_->engine);  // despite its name, only prepares the engine for a new sequence of pictures
    chain_.renderer.PassDiverted(picture.record.frame_rate);
  }
  chain_.link.display_bell.Ring();
  chain_.link.pump_bell.Ring();
  return Ms::zero();
}

bool MotionFlowThread::Suits(const DecodedFrameRecord& record) const {
  const PlayState state = status_.state;
  if (status_.speed != 1 || state == kSteppingForward || state == kSteppingBackward) return false;
  return record.storage && record.kind == kKindPicture && record.frame_rate >= kSlowestRate &&
         record.frame_rate <= kFastestRate && record.width > kSmallWidth && record.width % 16 == 0 &&
         record.height > kSmallHeight && record.height % 2 == 0;
}

// Computes the picture halfway between the previous one and this one, and queues it. Returns false if that is not
// possible. A suitable picture is kept as the earlier one of the next pair.
bool MotionFlowThread::MotionFlowInterpolate(const DecodedFrameRecord& picture) try {
  const std::optional<DecodedFrameRecord> earlier = std::exchange(work_->earlier, std::nullopt);
  if (Suits(picture)) work_->earlier = picture;
  if (!earlier || !work_->earlier) return false;
  const DecodedFrameRecord& later = *work_->earlier;
  if (!Follows(*earlier, later) || !PrepareEngine(later)) return false;

  DecodedFrameRecord computed = HalfwayRecord(*earlier, later);
  computed.storage = work_->pool.Take(PictureBytes(later.width, later.height));
  if (!computed.storage) return false;
  const MotionFlowIo io{PlanesOf(*earlier), PlanesOf(later), PlanesOf(computed)};
  if (MOTIONFLOW_Process(work_->engine, &io) != kMotionFlowOk) return false;
  chain_.renderer.PutComputed(computed);
  return true;
} catch (const std::bad_alloc&) {
  return false;
}

bool MotionFlowThread::PrepareEngine(const DecodedFrameRecord& record) {
  Work& work = *work_;
  const MotionFlowParam size{static_cast<int32_t>(record.width), static_cast<int32_t>(record.height)};
  if (work.engine && size.width == work.size.width && size.height == work.size.height) return true;
  work.engine = nullptr;
  work.engine_memory.reset();
  work.size = size;
  MotionFlowMemTab memory;
  if (MOTIONFLOW_GetMemSize(&memory, &size, 0) != kMotionFlowOk) return false;
  work.engine_memory = AllocAligned(memory.size);
  memory.base = work.engine_memory.get();
  return MOTIONFLOW_Create(&memory, &size, 0, &work.engine) == kMotionFlowOk;
}

}  // namespace tessel
