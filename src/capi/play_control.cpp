// Play, pause, speed, steps and groups.
#include <algorithm>

#include "capi/port_call.h"
#include "capi/port_operations.h"
#include "capi/public_time.h"
#include "core/media/splitter.h"

namespace tessel {
namespace {

constexpr uint32_t kSoundToCallbackOnly = 11;  // decode types
constexpr uint32_t kSoundToOutputToo = 12;

constexpr int32_t kSyncGroups = 4;
constexpr int32_t kSpeeds[] = {-16, -8, -4, -2, 1, 2, 4, 8, 16};

KAVRA_BOOL StepSpeed(int32_t port, int step) {
  return Do(port, kActs, [step](CPortRecord& record) {
    int32_t speed = 0;
    if (const ResultCode result = TQ_GetPlaySpeed(record.player, &speed); result != TQ_OK) return result;
    const auto next = std::ranges::find(kSpeeds, speed) + step;
    if (next < std::begin(kSpeeds) || next >= std::end(kSpeeds)) return TQ_ERR_ORDER;
    return TQ_SetPlaySpeed(record.player, *next);
  });
}

}  // namespace

ResultCode PlayIn(CPortRecord& record, WindowHandle window) {
  if (window != 0) record.window = window;
  ResultCode result = TQ_SetVideoWindow(record.player, record.decode_only ? 0 : window, 0);
  if (result != TQ_OK) return result;
  TQ_SetDecodeType(record.player, record.decode_only ? kSoundToCallbackOnly : kSoundToOutputToo, kPinAudio);
  result = TQ_Play(record.player);
  // It plays, whether there is sound in it or not.
  if (result == TQ_OK) TQ_SetSkipType(record.player, kSkipAudio, !record.sound_on);
  return result;
}

}  // namespace tessel

using namespace tessel;

KAVRA_BOOL Kavra_Play(int32_t port, uintptr_t window) {
  return Do(port, kActs, [window](CPortRecord& record) { return PlayIn(record, window); });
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

KAVRA_BOOL Kavra_Fast(int32_t port) { return StepSpeed(port, +1); }
KAVRA_BOOL Kavra_Slow(int32_t port) { return StepSpeed(port, -1); }
KAVRA_BOOL Kavra_SpeedNormal(int32_t port) { return Forward(port, kActs, TQ_SetPlaySpeed, 1); }

KAVRA_BOOL Kavra_OneByOne(int32_t port) { return Forward(port, kActs, TQ_FrameForward); }
KAVRA_BOOL Kavra_OneByOneBack(int32_t port) { return Forward(port, kActs, TQ_FrameBackward); }
KAVRA_BOOL Kavra_ReversePlay(int32_t port) { return Forward(port, kActs, TQ_BackPlay); }
KAVRA_BOOL Kavra_RefreshPlay(int32_t port) { return Forward(port, kActs, TQ_RefreshPlay, 0); }
KAVRA_BOOL Kavra_RefreshPlayEx(int32_t port, uint32_t region) { return Forward(port, kActs, TQ_RefreshPlay, region); }

KAVRA_BOOL Kavra_SetSycGroup(int32_t port, uint32_t group) { return Forward(port, kActs, TQ_SetSyncGroup, group); }
KAVRA_BOOL Kavra_SetSyncRef(int32_t port, uint32_t, uint32_t) {
  return Forward(port, kActs, TQ_SetSyncGroup, static_cast<uint32_t>(port % kSyncGroups));
}
KAVRA_BOOL Kavra_SyncToRef(int32_t port, int32_t reference, uint32_t enable) {
  const int32_t group = enable ? reference % kSyncGroups : -1;  // -1 leaves
  return Forward(port, kActs, TQ_SetSyncGroup, static_cast<uint32_t>(group));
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
