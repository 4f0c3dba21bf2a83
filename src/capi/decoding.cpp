// What is decoded, and how.
#include "capi/port_call.h"
#include "core/media/splitter.h"

namespace tessel {
namespace {

// Decode types of the player.
constexpr uint32_t kFrameTypes[] = {0, 6, 1};  // all, key frames, none
constexpr uint32_t kDroppedB[] = {2, 7, 8};    // none, one, two
constexpr uint32_t kWaitForKey[] = {10, 9};    // off, on

template <size_t kCount>
KAVRA_BOOL SetDecodeType(int32_t port, const uint32_t (&types)[kCount], uint32_t choice) {
  return Do(port, kActs, [&](CPortRecord& record) {
    return choice < kCount ? TQ_SetDecodeType(record.player, types[choice], kPinVideo) : TQ_ERR_PARAM;
  });
}

constexpr uint32_t kDeflash = 0, kQuality = 1;  // post-processing

// These exports give the internal result itself, and keep nothing for Kavra_GetLastError.
template <class... Parameters, class... Arguments>
uint32_t Direct(int32_t port, ResultCode (*function)(PlayerHandle, Parameters...), Arguments... arguments) {
  return OnPort(port, kActs, [&](CPortRecord& record) { return function(record.player, arguments...); });
}

uint32_t CountTracks(int32_t port, uint32_t (*count)(PlayerHandle)) {
  uint32_t tracks = 0;
  OnPort(port, kAsks, [&](CPortRecord& record) { return tracks = count(record.player), TQ_OK; });
  return tracks;
}

}  // namespace
}  // namespace tessel

using namespace tessel;

KAVRA_BOOL Kavra_SetDecodeFrameType(int32_t port, uint32_t type) { return SetDecodeType(port, kFrameTypes, type); }
KAVRA_BOOL Kavra_ThrowBFrameNum(int32_t port, uint32_t count) { return SetDecodeType(port, kDroppedB, count); }
KAVRA_BOOL Kavra_CheckDiscontinuousFrameNum(int32_t port, uint32_t on) {
  return SetDecodeType(port, kWaitForKey, on != 0);
}
KAVRA_BOOL Kavra_SkipErrorData(int32_t port, uint32_t on) {
  return Forward(port, kActs, TQ_SetSkipType, kSkipDamaged, static_cast<int32_t>(on));
}

KAVRA_BOOL Kavra_SetDecodeEngine(int32_t port, uint32_t engine) {
  return Forward(port, kActs, TQ_SetDecodeEngine, engine);
}
KAVRA_BOOL Kavra_SetDecodeEngineEx(int32_t port, uint32_t engine) { return Kavra_SetDecodeEngine(port, engine); }

uint32_t Kavra_SetVehDecodeLevel(int32_t port, uint32_t level) { return Direct(port, TQ_SetVehDecodeLevel, level); }
uint32_t Kavra_SetVideoTrack(int32_t port, int32_t track) { return Direct(port, TQ_SetVideoTrackCnt, track); }
uint32_t Kavra_SetAudioTrack(int32_t port, int32_t track) { return Direct(port, TQ_SetAudioTrackCnt, track); }
uint32_t Kavra_GetVideoTrackCnt(int32_t port) { return CountTracks(port, TQ_GetVideoTrackCnt); }
uint32_t Kavra_GetAudioTrackCnt(int32_t port) { return CountTracks(port, TQ_GetAudioTrackCnt); }

KAVRA_BOOL Kavra_SetSecretKey(int32_t port, uint32_t type, const void* key, uint32_t bits) {
  return Do(port, kActs, [=](CPortRecord& record) {
    const _TQ_DECRYPT_KEY_ with_length = {type, static_cast<int32_t>(bits), static_cast<const uint8_t*>(key)};
    return TQ_SetDecryptKey(record.player, &with_length);
  });
}

KAVRA_BOOL Kavra_SetPicQuality(int32_t port, uint32_t quality) {
  return Forward(port, kActs, TQ_SetVideoPostProcess, kQuality, quality);
}
KAVRA_BOOL Kavra_GetPictureQuality(int32_t port, uint32_t* quality) {
  return Forward(port, kAsks, TQ_GetVideoPostProcess, kQuality, quality);
}
KAVRA_BOOL Kavra_SetDeflash(int32_t port, uint32_t on) {
  return Forward(port, kActs, TQ_SetVideoPostProcess, kDeflash, on);
}
KAVRA_BOOL Kavra_MotionFlow(int32_t port, int32_t on) {
  return Forward(port, kActs, TQ_MotionFlow, static_cast<uint32_t>(on));
}
