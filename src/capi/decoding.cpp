// Chooses what is decoded, and how.
#include <span>

#include "base/media/splitter.h"
#include "capi/port_call.h"

namespace tessel {
namespace {

// The decode types that applications choose by number, counted from 0.
constexpr _TQ_DECODE_TYPE_ kFrameTypes[] = {kDecodingAll, kDecodingKeyFrames, kDecodingNothing};
constexpr _TQ_DECODE_TYPE_ kDroppedB[] = {kDecodingVideoOn, kDecodingDropOneB, kDecodingDropTwoB};
constexpr _TQ_DECODE_TYPE_ kWaitForKey[] = {kDecodingIgnoreNumbers, kDecodingCheckNumbers};

KAVRA_BOOL SetDecodeType(int32_t port, std::span<const _TQ_DECODE_TYPE_> types, uint32_t choice) {
  return Do(port, kControl, [&](CPortRecord& record) {
    return choice < types.size() ? TQ_SetDecodeType(record.player, types[choice], kPinVideo) : TQ_ERR_PARAM;
  });
}

// The items that TQ_SetVideoPostProcess can set.
constexpr uint32_t kDeflash = 0;
constexpr uint32_t kQuality = 1;

// Calls one function of the port's player, for exported functions that return its result code instead of storing it for
// Kavra_GetLastError.
template <class... Parameters, class... Arguments>
uint32_t Direct(int32_t port, ResultCode (*function)(PlayerHandle, Parameters...), Arguments... arguments) {
  return OnPort(port, kControl, [&](CPortRecord& record) { return function(record.player, arguments...); });
}

uint32_t CountTracks(int32_t port, uint32_t (*count)(PlayerHandle)) {
  uint32_t tracks = 0;
  OnPort(port, kQuery, [&](CPortRecord& record) {
    tracks = count(record.player);
    return TQ_OK;
  });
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
  return Forward(port, kControl, TQ_SetSkipType, kSkipDamaged, static_cast<int32_t>(on));
}

KAVRA_BOOL Kavra_SetDecodeEngine(int32_t port, uint32_t engine) {
  return Forward(port, kControl, TQ_SetDecodeEngine, engine);
}
KAVRA_BOOL Kavra_SetDecodeEngineEx(int32_t port, uint32_t engine) { return Kavra_SetDecodeEngine(port, engine); }

uint32_t Kavra_SetVehDecodeLevel(int32_t port, uint32_t level) { return Direct(port, TQ_SetVehDecodeLevel, level); }
uint32_t Kavra_SetVideoTrack(int32_t port, int32_t track) { return Direct(port, TQ_SetVideoTrackCnt, track); }
uint32_t Kavra_SetAudioTrack(int32_t port, int32_t track) { return Direct(port, TQ_SetAudioTrackCnt, track); }
uint32_t Kavra_GetVideoTrackCnt(int32_t port) { return CountTracks(port, TQ_GetVideoTrackCnt); }
uint32_t Kavra_GetAudioTrackCnt(int32_t port) { return CountTracks(port, TQ_GetAudioTrackCnt); }

KAVRA_BOOL Kavra_SetSecretKey(int32_t port, uint32_t type, const void* key, uint32_t bits) {
  return Do(port, kControl, [=](CPortRecord& record) {
    const _TQ_DECRYPT_KEY_ with_length = {type, static_cast<int32_t>(bits), static_cast<const uint8_t*>(key)};
    return TQ_SetDecryptKey(record.player, &with_length);
  });
}

KAVRA_BOOL Kavra_SetPicQuality(int32_t port, uint32_t quality) {
  return Forward(port, kControl, TQ_SetVideoPostProcess, kQuality, quality);
}
KAVRA_BOOL Kavra_GetPictureQuality(int32_t port, uint32_t* quality) {
  return Forward(port, kQuery, TQ_GetVideoPostProcess, kQuality, quality);
}
KAVRA_BOOL Kavra_SetDeflash(int32_t port, uint32_t on) {
  return Forward(port, kControl, TQ_SetVideoPostProcess, kDeflash, on);
}
KAVRA_BOOL Kavra_MotionFlow(int32_t port, int32_t on) {
  return Forward(port, kControl, TQ_MotionFlow, static_cast<uint32_t>(on));
}
