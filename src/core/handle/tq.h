// The internal interface to players, on which the public functions of tessel.h are built. Most functions take the
// player's handle. They return TQ_ERR_HANDLE if it is unknown, unless they refuse another argument first.
#pragma once

#include <cstdint>

#include "base/media/callbacks.h"
#include "base/media/media_info.h"
#include "base/media/renderer.h"
#include "base/os/result_code.h"
#include "core/module/setting_codes.h"

struct _KAVRA_SESSION_INFO_;

#define TQ_API __attribute__((visibility("default")))

namespace tessel {

enum _THREAD_STATUS_ : int32_t {
  kPooledHandle = 0,  // the library serialises the calls, and destroys the player some time after TQ_DestroyHandle
  kDirectHandle = 1,  // the caller must make only one call at a time
};

struct _TQ_STREAM_DATA_ {
  uint32_t length = 0;
  const uint8_t* data = nullptr;
};

// Handles. `player_id`, which is usually a port number, is not used, so several handles may have the same one.
TQ_API ResultCode TQ_CreateHandle(PlayerHandle* handle, _THREAD_STATUS_ mode, int32_t player_id);
TQ_API ResultCode TQ_DestroyHandle(PlayerHandle handle);
TQ_API uint32_t TQ_GetSdkVersion();

// Configuration and engines. A timer type is a _TQ_TIMER_, a display mode a DisplayMode (see display.h).
TQ_API ResultCode TQ_SetVideoEngine(PlayerHandle handle, uint32_t engine);
TQ_API ResultCode TQ_GetVideoEngine(PlayerHandle handle, uint32_t* engine);
TQ_API ResultCode TQ_SetAudioEngine(PlayerHandle handle, uint32_t engine);
TQ_API ResultCode TQ_GetAudioEngine(PlayerHandle handle, uint32_t* engine);
TQ_API ResultCode TQ_SetTimerType(PlayerHandle handle, uint32_t type);
TQ_API ResultCode TQ_GetTimerType(PlayerHandle handle, uint32_t* type);
TQ_API ResultCode TQ_SetBufferValue(PlayerHandle handle, _TQ_BUFFER_ kind, uint32_t value);
TQ_API ResultCode TQ_GetBufferValue(PlayerHandle handle, _TQ_BUFFER_ kind, uint32_t* value);
TQ_API ResultCode TQ_ResetBuffer(PlayerHandle handle, _TQ_BUFFER_ kind);
TQ_API ResultCode TQ_ResetSourceBufFlag(PlayerHandle handle);
TQ_API ResultCode TQ_SetStreamMode(PlayerHandle handle, const _TQ_STREAM_PARA_* parameters);
TQ_API ResultCode TQ_GetStreamMode(PlayerHandle handle, _TQ_STREAM_PARA_* parameters);
TQ_API ResultCode TQ_SetDecodeEngine(PlayerHandle handle, uint32_t engine);
TQ_API ResultCode TQ_SetVehDecodeLevel(PlayerHandle handle, uint32_t level);
TQ_API ResultCode TQ_SetDisplayMode(PlayerHandle handle, uint32_t mode);
TQ_API ResultCode TQ_SetDisplayType(PlayerHandle handle, uint32_t bits);
TQ_API ResultCode TQ_GetDisplayType(PlayerHandle handle, uint32_t* bits);
TQ_API ResultCode TQ_SetRotateAngle(PlayerHandle handle, uint32_t region, int32_t code);

// Opening and input.
TQ_API ResultCode TQ_OpenURL(PlayerHandle handle, const char* url);  // always returns TQ_ERR_NOT_SUPPORTED
TQ_API ResultCode TQ_OpenFile(PlayerHandle handle, const char* path);
TQ_API ResultCode TQ_OpenStream(PlayerHandle handle, const _TQ_STREAM_DATA_* header);
ResultCode ReopenStream(PlayerHandle handle, const _TQ_STREAM_DATA_& header);  // not exported
TQ_API ResultCode TQ_OpenStreamAdvanced(PlayerHandle handle, int32_t kind, const _KAVRA_SESSION_INFO_* session);
TQ_API ResultCode TQ_InputData(PlayerHandle handle, const _TQ_STREAM_DATA_* data);
TQ_API ResultCode TQ_Close(PlayerHandle handle);
TQ_API ResultCode TQ_GetMediaInfo(PlayerHandle handle, _TQ_MEDIA_INFO_* info);
TQ_API ResultCode TQ_CompareMediaHeader(PlayerHandle handle, const uint8_t* header, uint32_t length, bool* same);
TQ_API ResultCode TQ_GetPreBufSize(PlayerHandle handle, uint32_t* size);
TQ_API ResultCode TQ_SetDecryptKey(PlayerHandle handle, const _TQ_DECRYPT_KEY_* key);
// Sets key->key to the player's own copy, which is valid until the next key is set or the player is closed.
TQ_API ResultCode TQ_GetDecryptKey(PlayerHandle handle, _TQ_DECRYPT_KEY_* key);
// TQ_GetVideoTrackCnt and TQ_GetAudioTrackCnt return the number of tracks, or 0 if the handle is unknown.
TQ_API uint32_t TQ_GetVideoTrackCnt(PlayerHandle handle);
TQ_API uint32_t TQ_GetAudioTrackCnt(PlayerHandle handle);
TQ_API ResultCode TQ_SetVideoTrackCnt(PlayerHandle handle, int32_t track);
TQ_API ResultCode TQ_SetAudioTrackCnt(PlayerHandle handle, int32_t track);

// Play control and positions.
TQ_API ResultCode TQ_Play(PlayerHandle handle);
TQ_API ResultCode TQ_Stop(PlayerHandle handle);
TQ_API ResultCode TQ_Pause(PlayerHandle handle, int32_t flag);  // 1 pauses, 0 resumes
TQ_API ResultCode TQ_SetPlaySpeed(PlayerHandle handle, int32_t speed);
TQ_API ResultCode TQ_GetPlaySpeed(PlayerHandle handle, int32_t* speed);
TQ_API ResultCode TQ_FrameForward(PlayerHandle handle);
TQ_API ResultCode TQ_FrameBackward(PlayerHandle handle);
TQ_API ResultCode TQ_BackPlay(PlayerHandle handle);
TQ_API ResultCode TQ_RefreshPlay(PlayerHandle handle, uint32_t region);
TQ_API ResultCode TQ_SetPlayPosition(PlayerHandle handle, _TQ_POS_TYPE_ kind, const _TQ_POS_INFO_& place);
TQ_API ResultCode TQ_GetPlayPosition(PlayerHandle handle, _TQ_POS_TYPE_ kind, _TQ_POS_INFO_* place);
TQ_API ResultCode TQ_GetKeyFramePos(PlayerHandle handle, _TQ_POS_TYPE_ kind, uint32_t value, TQ_FRAME_POS* found);
TQ_API ResultCode TQ_GetNextKeyFramePos(PlayerHandle handle, _TQ_POS_TYPE_ kind, uint32_t value, TQ_FRAME_POS* found);
TQ_API ResultCode TQ_GetCurrentFrameInfo(PlayerHandle handle, _TQ_FRAME_INFO_* info);
TQ_API ResultCode TQ_GetSystemTime(PlayerHandle handle, _TQ_SYSTEM_TIME_* time);
TQ_API ResultCode TQ_GetStreamAdditionalInfo(PlayerHandle handle, uint32_t kind, uint8_t* buffer, uint32_t* length);
// Returns the milliseconds from start to end, or 0 if the end is not after the start or the handle is unknown.
TQ_API uint32_t TQ_CalculateFiletimeByGolbeTime(PlayerHandle handle, const _TQ_SYSTEM_TIME_* start,
                                                const _TQ_SYSTEM_TIME_* end);
TQ_API ResultCode TQ_SetSyncGroup(PlayerHandle handle, uint32_t group);
// Always returns TQ_ERR_NOT_SUPPORTED for a valid handle.
TQ_API ResultCode TQ_SetSyncStartTime(PlayerHandle handle, const _TQ_SYSTEM_TIME_* time);
TQ_API ResultCode TQ_SyncToAudio(PlayerHandle handle, int32_t flag);
TQ_API ResultCode TQ_SetSkipType(PlayerHandle handle, uint32_t type, int32_t on);
TQ_API ResultCode TQ_SetDecodeType(PlayerHandle handle, uint32_t type, uint32_t channel);

// Pictures, sound and display.
TQ_API ResultCode TQ_SetVideoWindow(PlayerHandle handle, WindowHandle window, uint32_t region);
TQ_API ResultCode TQ_SetVideoDisplayRegion(PlayerHandle handle, const _TQ_RECT_* rect, uint32_t region);
TQ_API ResultCode TQ_SetVideoEffect(PlayerHandle handle, uint32_t effect, int32_t value, uint32_t region);
TQ_API ResultCode TQ_GetVideoEffect(PlayerHandle handle, uint32_t effect, int32_t* value, uint32_t region);
TQ_API ResultCode TQ_SetVideoPostProcess(PlayerHandle handle, uint32_t which, uint32_t value);
TQ_API ResultCode TQ_GetVideoPostProcess(PlayerHandle handle, uint32_t which, uint32_t* value);
TQ_API ResultCode TQ_GetPictureData(PlayerHandle handle, const PictureRequest& request);
TQ_API ResultCode TQ_GetPictureFile(PlayerHandle handle, _TQ_PICTURE_ format, int32_t quality, const char* path);
TQ_API ResultCode TQ_GetCropPictureData(PlayerHandle handle, _TQ_PICTURE_ format, int32_t quality,
                                        TQ_CROP_PIC_INFO* info);
TQ_API ResultCode TQ_SetVolume(PlayerHandle handle, uint16_t volume);
TQ_API ResultCode TQ_GetVolume(PlayerHandle handle, uint16_t* volume);
TQ_API ResultCode TQ_AdjustWaveAudio(PlayerHandle handle, int32_t level);
TQ_API ResultCode TQ_RenderPrivateData(PlayerHandle handle, uint32_t types, int32_t on);
TQ_API ResultCode TQ_RenderPrivateDataEx(PlayerHandle handle, uint32_t type, uint32_t parts, int32_t on);
TQ_API ResultCode TQ_SetOverlayPriInfoFlag(PlayerHandle handle, uint32_t flags, int32_t on);
TQ_API ResultCode TQ_MotionFlow(PlayerHandle handle, uint32_t mode);
TQ_API ResultCode TQ_SetPreRecordFlag(PlayerHandle handle, uint32_t on);
TQ_API ResultCode TQ_GetRefValue(PlayerHandle handle, uint8_t* buffer, uint32_t* length);
TQ_API ResultCode TQ_GetRefValueEx(PlayerHandle handle, uint8_t* buffer, uint32_t* length);
TQ_API ResultCode TQ_SetRefValue(PlayerHandle handle, const uint8_t* buffer, uint32_t length);

// Callbacks. Passing null removes the registered function. Each call returns once no other thread is still inside the
// old function.
ResultCode ClearCallbacks(PlayerHandle handle);  // not exported
TQ_API ResultCode TQ_RegisterFileIndexCB(PlayerHandle handle, FileIndexCB function, void* user);
TQ_API ResultCode TQ_RegisterPlayEndCB(PlayerHandle handle, PlayEndCB function, void* user);
TQ_API ResultCode TQ_RegisterDecodeCB(PlayerHandle handle, DecodeCB function, void* user, uint32_t channel);
TQ_API ResultCode TQ_RegisterDisplayCB(PlayerHandle handle, DisplayCB function, void* user, uint32_t region);
TQ_API ResultCode TQ_RegisterDisplayInnerCB(PlayerHandle handle, DisplayInnerCB function, void* user, uint32_t region);
TQ_API ResultCode TQ_RegisterSourceBufCB(PlayerHandle handle, uint32_t threshold, SourceBufCB function, void* user);
TQ_API ResultCode TQ_RegisterWatermarkCB(PlayerHandle handle, WatermarkCB function, void* user);
TQ_API ResultCode TQ_RegisterEncryptTypeCB(PlayerHandle handle, uint32_t kind, EncryptTypeCB function, void* user);
TQ_API ResultCode TQ_RegisterDrawCB(PlayerHandle handle, DrawCB function, void* user, uint32_t region);
TQ_API ResultCode TQ_RegisterIVSDrawFunCB(PlayerHandle handle, IVSDrawCB function, void* user, uint32_t region);
TQ_API ResultCode TQ_RegisterVideoDimensionCB(PlayerHandle handle, VideoDimensionCB function, void* user);
TQ_API ResultCode TQ_RegisterPreRecordCB(PlayerHandle handle, PreRecordCB function, void* user);
// Returns once the pre-record callback has received everything recorded so far. Other calls may be made meanwhile. Not
// exported.
ResultCode AwaitPreRecord(PlayerHandle handle);
TQ_API ResultCode TQ_RegisterAdditionDataCB(PlayerHandle handle, uint32_t type, AdditionDataCB function, void* user);
TQ_API ResultCode TQ_RegisterRunTimeInfoCB(PlayerHandle handle, RunTimeInfoCB function, void* user);
TQ_API ResultCode TQ_RegisterRunTimeInfoCBEx(PlayerHandle handle, int32_t module, RunTimeInfoCB function, void* user);

}  // namespace tessel
