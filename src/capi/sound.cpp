#include "capi/port_call.h"
#include "capi/port_operations.h"
#include "core/media/splitter.h"

namespace tessel {
namespace {

constexpr int32_t kNoPort = -1;
std::atomic<int32_t> g_exclusive_port = kNoPort;  // chosen by Kavra_PlaySound

ResultCode Silence(CPortRecord& record) {
  const ResultCode result = TQ_SetSkipType(record.player, kSkipAudio, 1);
  record.sound_on = false;
  int32_t port = record.port;
  g_exclusive_port.compare_exchange_strong(port, kNoPort);  // another port may have taken it meanwhile
  return result;
}

ResultCode TurnSoundOn(CPortRecord& record) {
  const ResultCode result = TQ_SetSkipType(record.player, kSkipAudio, 0);
  if (result == TQ_OK) record.sound_on = true;
  return result;
}

}  // namespace

void TurnSoundOff(CPortRecord& record) {
  if (record.sound_on || g_exclusive_port == record.port) Silence(record);
}

}  // namespace tessel

using namespace tessel;

KAVRA_BOOL Kavra_PlaySound(int32_t port) {
  // A port without a player takes nobody's sound away.
  if (!Do(port, kAsks, [](CPortRecord&) { return TQ_OK; })) return 0;
  const int32_t other = g_exclusive_port.exchange(port);
  if (other != kNoPort && other != port) OnPort(other, kActs, Silence);  // before our own port is locked
  return Do(port, kActs, [](CPortRecord& record) {
    return g_exclusive_port == record.port ? TurnSoundOn(record) : TQ_OK;  // else it went on to a third port already
  });
}

KAVRA_BOOL Kavra_StopSound() {
  const int32_t port = g_exclusive_port;
  return port != kNoPort && OnPort(port, kActs, Silence) == TQ_OK;
}

KAVRA_BOOL Kavra_PlaySoundShare(int32_t port) { return Do(port, kActs, TurnSoundOn); }

KAVRA_BOOL Kavra_StopSoundShare(int32_t port) {
  return Do(port, kActs, [](CPortRecord& record) {
    if (!record.sound_on) return TQ_ERR_ORDER;
    const ResultCode result = TQ_SetSkipType(record.player, kSkipAudio, 1);
    if (result == TQ_OK) record.sound_on = false;
    return result;
  });
}

KAVRA_BOOL Kavra_SetVolume(int32_t port, uint16_t volume) { return Forward(port, kActs, TQ_SetVolume, volume); }

uint16_t Kavra_GetVolume(int32_t port) {
  return Ask<uint16_t>(port, 0,
                       [](CPortRecord& record, uint16_t* volume) { return TQ_GetVolume(record.player, volume); });
}

KAVRA_BOOL Kavra_AdjustWaveAudio(int32_t port, int32_t level) {
  return Forward(port, kActs, TQ_AdjustWaveAudio, level);
}
