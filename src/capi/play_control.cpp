// Play, pause, speed, steps and groups.
#include "capi/port_call.h"
#include "capi/port_operations.h"
#include "capi/public_time.h"

namespace tessel {
namespace {

constexpr int32_t kSyncGroups = 4;
constexpr int32_t kNoSyncGroup = -1;

// The ladder of speeds; a negative one divides. A step beyond its ends gives kNoSpeed.
constexpr int32_t kSpeeds[] = {-16, -8, -4, -2, 1, 2, 4, 8, 16};
constexpr int32_t kNormalSpeed = 1;
constexpr int32_t kNoSpeed = 0;

int32_t FastSpeedStep(int32_t speed) {
  for (size_t i = 1; i < std::size(kSpeeds); ++i) {
    if (kSpeeds[i - 1] == speed) return kSpeeds[i];
  }
  return kNoSpeed;
}

int32_t SlowSpeedStep(int32_t speed) {
  for (size_t i = 1; i < std::size(kSpeeds); ++i) {
    if (kSpeeds[i] == speed) return kSpeeds[i - 1];
  }
  return kNoSpeed;
}

KAVRA_BOOL StepSpeed(int32_t port, int32_t (*step)(int32_t speed)) {
  return Do(port, kActs, [step](CPortRecord& record) {
    int32_t speed = kNoSpeed;
    if (const ResultCode result = TQ_GetPlaySpeed(record.player, &speed); result != TQ_OK) return result;
    const int32_t next = step(speed);
    return next != kNoSpeed ? TQ_SetPlaySpeed(record.player, next) : TQ_ERR_ORDER;
  });
}

}  // namespace

ResultCode PlayIn(CPortRecord& record, WindowHandle window) {
  if (window != 0) record.window = window;
  const ResultCode result = TQ_SetVideoWindow(record.player, record.decode_only ? 0 : window, kMainRegion);
  if (result != TQ_OK) return result;
  RouteSound(record);
  return TQ_Play(record.player);
}

}  // namespace tessel

using namespace tessel;

KAVRA_BOOL Kavra_Play(int32_t port, uintptr_t window) {
  return Do(port, kActs, [window](CPortRecord& record) {
    const ResultCode result = PlayIn(record, window);
    return result == TQ_OK ? ApplySoundSwitch(record) : result;
  });
}

KAVRA_BOOL Kavra_Stop(int32_t port) {
  return Do(port, kEnds, [](CPortRecord& record) {
    TurnSoundOff(record);
    return TQ_Stop(record.player);
  });
}

KAVRA_BOOL Kavra_Pause(int32_t port, uint32_t pause) {
  return Forward(port, kActs, TQ_Pause, static_cast<int32_t>(pause));
}

KAVRA_BOOL Kavra_Fast(int32_t port) { return StepSpeed(port, FastSpeedStep); }
KAVRA_BOOL Kavra_Slow(int32_t port) { return StepSpeed(port, SlowSpeedStep); }
KAVRA_BOOL Kavra_SpeedNormal(int32_t port) { return Forward(port, kActs, TQ_SetPlaySpeed, kNormalSpeed); }

KAVRA_BOOL Kavra_OneByOne(int32_t port) { return Forward(port, kActs, TQ_FrameForward); }
KAVRA_BOOL Kavra_OneByOneBack(int32_t port) { return Forward(port, kActs, TQ_FrameBackward); }
KAVRA_BOOL Kavra_ReversePlay(int32_t port) { return Forward(port, kActs, TQ_BackPlay); }
KAVRA_BOOL Kavra_RefreshPlay(int32_t port) { return Kavra_RefreshPlayEx(port, kMainRegion); }
KAVRA_BOOL Kavra_RefreshPlayEx(int32_t port, uint32_t region) { return Forward(port, kActs, TQ_RefreshPlay, region); }

KAVRA_BOOL Kavra_SetSycGroup(int32_t port, uint32_t group) { return Forward(port, kActs, TQ_SetSyncGroup, group); }
KAVRA_BOOL Kavra_SetSyncRef(int32_t port, uint32_t, uint32_t) { return Kavra_SyncToRef(port, port, 1); }
KAVRA_BOOL Kavra_SyncToRef(int32_t port, int32_t reference, uint32_t enable) {
  return Kavra_SetSycGroup(port, static_cast<uint32_t>(enable ? reference % kSyncGroups : kNoSyncGroup));
}
KAVRA_BOOL Kavra_SyncToAudio(int32_t port, uint32_t on) {
  return Forward(port, kActs, TQ_SyncToAudio, static_cast<int32_t>(on));
}
KAVRA_BOOL Kavra_SetSycStartTime(int32_t port, const _KAVRA_SYSTEM_TIME_* time) {
  return Do(port, kActs, [time](CPortRecord& record) {
    if (!time) return TQ_ERR_PARAM;
    const _TQ_SYSTEM_TIME_ start = PlayerTime(*time);
    return TQ_SetSyncStartTime(record.player, &start);
  });
}
