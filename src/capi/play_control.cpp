// Play, pause, speed, steps and sync groups.
#include <algorithm>
#include <iterator>

#include "capi/port_call.h"
#include "capi/port_operations.h"
#include "capi/public_time.h"
#include "core/player/play_status.h"

namespace tessel {
namespace {

constexpr int32_t kSyncGroups = 4;
constexpr int32_t kNoSyncGroup = -1;

constexpr int32_t kNormalSpeed = 1;

// Moves the speed by `steps` entries of kSpeeds. Fails if there is no such entry.
KAVRA_BOOL StepSpeed(int32_t port, ptrdiff_t steps) {
  return Do(port, kControl, [steps](CPortRecord& record) {
    int32_t speed = 0;
    if (const ResultCode result = TQ_GetPlaySpeed(record.player, &speed); result != TQ_OK) return result;
    const ptrdiff_t next = std::ranges::find(kSpeeds, speed) - std::begin(kSpeeds) + steps;
    return next >= 0 && next < std::ssize(kSpeeds) ? TQ_SetPlaySpeed(record.player, kSpeeds[next]) : TQ_ERR_ORDER;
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
  return Do(port, kControl, [window](CPortRecord& record) {
    const ResultCode result = PlayIn(record, window);
    return result == TQ_OK ? ApplySoundSwitch(record) : result;
  });
}

KAVRA_BOOL Kavra_Stop(int32_t port) {
  return Do(port, kEndThreads, [](CPortRecord& record) {
    TurnSoundOff(record);
    return TQ_Stop(record.player);
  });
}

KAVRA_BOOL Kavra_Pause(int32_t port, uint32_t pause) {
  return Forward(port, kControl, TQ_Pause, static_cast<int32_t>(pause));
}

KAVRA_BOOL Kavra_Fast(int32_t port) { return StepSpeed(port, 1); }
KAVRA_BOOL Kavra_Slow(int32_t port) { return StepSpeed(port, -1); }
KAVRA_BOOL Kavra_SpeedNormal(int32_t port) { return Forward(port, kControl, TQ_SetPlaySpeed, kNormalSpeed); }

KAVRA_BOOL Kavra_OneByOne(int32_t port) { return Forward(port, kControl, TQ_FrameForward); }
KAVRA_BOOL Kavra_OneByOneBack(int32_t port) { return Forward(port, kControl, TQ_FrameBackward); }
KAVRA_BOOL Kavra_ReversePlay(int32_t port) { return Forward(port, kControl, TQ_BackPlay); }
KAVRA_BOOL Kavra_RefreshPlay(int32_t port) { return Kavra_RefreshPlayEx(port, kMainRegion); }
KAVRA_BOOL Kavra_RefreshPlayEx(int32_t port, uint32_t region) {
  return Forward(port, kControl, TQ_RefreshPlay, region);
}

KAVRA_BOOL Kavra_SetSycGroup(int32_t port, uint32_t group) { return Forward(port, kControl, TQ_SetSyncGroup, group); }
KAVRA_BOOL Kavra_SetSyncRef(int32_t port, uint32_t, uint32_t) { return Kavra_SyncToRef(port, port, 1); }
KAVRA_BOOL Kavra_SyncToRef(int32_t port, int32_t reference, uint32_t enable) {
  return Kavra_SetSycGroup(port, static_cast<uint32_t>(enable ? reference % kSyncGroups : kNoSyncGroup));
}
KAVRA_BOOL Kavra_SyncToAudio(int32_t port, uint32_t on) {
  return Forward(port, kControl, TQ_SyncToAudio, static_cast<int32_t>(on));
}
KAVRA_BOOL Kavra_SetSycStartTime(int32_t port, const _KAVRA_SYSTEM_TIME_* time) {
  return Do(port, kControl, [time](CPortRecord& record) {
    if (!time) return TQ_ERR_PARAM;
    const _TQ_SYSTEM_TIME_ start = PlayerTime(*time);
    return TQ_SetSyncStartTime(record.player, &start);
  });
}
