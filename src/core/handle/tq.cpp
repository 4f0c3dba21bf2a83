// Each function checks its pointers, finds the player and forwards. The operations are the player's.
#include "core/handle/tq.h"

#include <cstring>

#include "core/handle/handles.h"

namespace tessel {
namespace {

constexpr uint32_t kVersion = 0x0703003D;  // 7.3.0.61

int64_t DaysSince0(const _TQ_SYSTEM_TIME_& time) {
  const int64_t year = time.year - (time.month <= 2);
  const int64_t month = (time.month + 9) % 12;
  return 365 * year + year / 4 - year / 100 + year / 400 + (153 * month + 2) / 5 + time.day;
}

int64_t Milliseconds(const _TQ_SYSTEM_TIME_& time) {
  return (((DaysSince0(time) * 24 + time.hour) * 60 + time.minute) * 60 + time.second) * 1000 + time.milliseconds;
}

}  // namespace

uint32_t TQ_GetSdkVersion() { return kVersion; }

// ---- configuration and engines

ResultCode TQ_SetVideoEngine(PlayerHandle handle, uint32_t engine) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.Renderer().SetVideoEngine(engine); });
}
ResultCode TQ_GetVideoEngine(PlayerHandle handle, uint32_t* engine) {
  if (!engine) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) { return *engine = player.Renderer().GetVideoEngine(), TQ_OK; });
}
ResultCode TQ_SetAudioEngine(PlayerHandle handle, uint32_t engine) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.Renderer().SetAudioEngine(engine); });
}
ResultCode TQ_GetAudioEngine(PlayerHandle handle, uint32_t* engine) {
  if (!engine) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) { return *engine = player.Renderer().GetAudioEngine(), TQ_OK; });
}
ResultCode TQ_SetTimerType(PlayerHandle handle, uint32_t type) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.SetTimerType(type); });
}
ResultCode TQ_GetTimerType(PlayerHandle handle, uint32_t* type) {
  if (!type) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) { return *type = player.GetTimerType(), TQ_OK; });
}
ResultCode TQ_SetBufferValue(PlayerHandle handle, _TQ_BUFFER_ kind, uint32_t value) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.SetBufferValue(kind, value); });
}
ResultCode TQ_GetBufferValue(PlayerHandle handle, _TQ_BUFFER_ kind, uint32_t* value) {
  if (!value) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) { return player.GetBufferValue(kind, value); });
}
ResultCode TQ_ResetBuffer(PlayerHandle handle, _TQ_BUFFER_ kind) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.ResetBuffer(kind); });
}
ResultCode TQ_ResetSourceBufFlag(PlayerHandle handle) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.ResetSourceBufFlag(); });
}
ResultCode TQ_SetStreamMode(PlayerHandle handle, uint32_t streams, uint32_t mode) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.SetStreamMode(streams, mode); });
}
ResultCode TQ_GetStreamMode(PlayerHandle handle, uint32_t* streams, uint32_t* mode) {
  if (!streams || !mode) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) { return player.GetStreamMode(streams, mode), TQ_OK; });
}
ResultCode TQ_SetDecodeEngine(PlayerHandle handle, uint32_t engine) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.SetDecodeEngine(engine); });
}
ResultCode TQ_SetVehDecodeLevel(PlayerHandle handle, uint32_t level) {
  return WithPlayer(
      handle, [&](CPlayer& player) { return player.Splitter().Call(0, TQ_OK, &ISplitter::SetVehDecodeLevel, level); });
}
ResultCode TQ_SetDisplayMode(PlayerHandle handle, uint32_t mode) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.SetDisplayMode(mode); });
}
ResultCode TQ_SetDisplayType(PlayerHandle handle, uint32_t bits) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.SetDisplayType(bits); });
}
ResultCode TQ_GetDisplayType(PlayerHandle handle, uint32_t* bits) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.GetDisplayType(bits); });
}
ResultCode TQ_SetRotateAngle(PlayerHandle handle, uint32_t region, int32_t code) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.SetRotateAngle(region, code); });
}

// ---- opening and input

ResultCode TQ_OpenURL(PlayerHandle, const char*) { return TQ_ERR_NOT_SUPPORTED; }
ResultCode TQ_OpenFile(PlayerHandle handle, const char* path) {
  if (!path) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) { return player.OpenFile(path); });
}
ResultCode TQ_OpenStream(PlayerHandle handle, const _TQ_STREAM_DATA_* header) {
  if (!header) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) { return player.OpenStream(header->data, header->length); });
}
ResultCode TQ_OpenStreamAdvanced(PlayerHandle handle, int32_t kind, const char* session, uint32_t length) {
  if (!session) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) { return player.OpenStreamAdvanced(kind, session, length); });
}
ResultCode TQ_InputData(PlayerHandle handle, const _TQ_STREAM_DATA_* data) {
  if (!data) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) { return player.InputData(data->data, data->length); });
}
ResultCode TQ_Close(PlayerHandle handle) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.Close(); });
}
ResultCode TQ_GetMediaInfo(PlayerHandle handle, _TQ_MEDIA_INFO_* info) {
  if (!info) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) { return player.GetMediaInfo(info); });
}
ResultCode TQ_CompareMediaHeader(PlayerHandle handle, const uint8_t* header, uint32_t length, bool* same) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.CompareMediaHeader(header, length, same); });
}
ResultCode TQ_GetPreBufSize(PlayerHandle handle, uint32_t* size) {
  if (!size) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) { return *size = player.GetPreBufSize(), TQ_OK; });
}
ResultCode TQ_SetDecryptKey(PlayerHandle handle, const _TQ_DECRYPT_KEY_* key) {
  if (!key) return TQ_ERR_PARAM;
  // Asked here, since the key may be set long before a splitter could refuse it.
  if (key->type > 1 || (key->type == 1 && key->bits != 128)) return TQ_ERR_NOT_SUPPORTED;
  if (key->type == 1 && !key->key) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) { return player.SetDecryptKey(key->type, key->bits, key->key); });
}
ResultCode TQ_GetDecryptKey(PlayerHandle handle, _TQ_DECRYPT_KEY_* key, uint8_t* buffer) {
  if (!key || !buffer) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) {
    std::vector<uint8_t> bytes;
    const ResultCode result = player.GetDecryptKey(&key->type, &key->bits, &bytes);
    if (!bytes.empty()) std::memcpy(buffer, bytes.data(), bytes.size());
    key->key = bytes.empty() ? nullptr : buffer;
    return result;
  });
}
uint32_t TQ_GetVideoTrackCnt(PlayerHandle handle) {
  const std::shared_ptr<HandleEntry> entry = FindHandle(handle);
  return entry ? entry->player->VideoTracks() : 0;
}
uint32_t TQ_GetAudioTrackCnt(PlayerHandle handle) {
  const std::shared_ptr<HandleEntry> entry = FindHandle(handle);
  return entry ? entry->player->AudioTracks() : 0;
}
ResultCode TQ_SetVideoTrackCnt(PlayerHandle handle, int32_t track) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.SetVideoTrack(track); });
}
ResultCode TQ_SetAudioTrackCnt(PlayerHandle handle, int32_t track) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.SetAudioTrack(track); });
}

// ---- play control and positions

ResultCode TQ_Play(PlayerHandle handle) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.Play(); });
}
ResultCode TQ_Stop(PlayerHandle handle) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.Stop(); });
}
ResultCode TQ_Pause(PlayerHandle handle, int32_t flag) {
  return WithPlayer(handle, [&](CPlayer& player) {
    return flag == 1 ? player.Pause() : flag == 0 ? player.Resume() : TQ_ERR_PARAM;
  });
}
ResultCode TQ_SetPlaySpeed(PlayerHandle handle, int32_t speed) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.SetPlaySpeed(speed); });
}
ResultCode TQ_GetPlaySpeed(PlayerHandle handle, int32_t* speed) {
  if (!speed) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) { return *speed = player.GetPlaySpeed(), TQ_OK; });
}
ResultCode TQ_FrameForward(PlayerHandle handle) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.FrameForward(); });
}
ResultCode TQ_FrameBackward(PlayerHandle handle) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.FrameBackward(); });
}
ResultCode TQ_BackPlay(PlayerHandle handle) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.BackPlay(); });
}
ResultCode TQ_RefreshPlay(PlayerHandle handle, uint32_t region) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.RefreshPlay(region); });
}
ResultCode TQ_SetPlayPosition(PlayerHandle handle, _TQ_POS_TYPE_ kind, const _TQ_POS_INFO_& place) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.SetPlayPosition(kind, place); });
}
ResultCode TQ_GetPlayPosition(PlayerHandle handle, _TQ_POS_TYPE_ kind, _TQ_POS_INFO_* place) {
  if (!place) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) { return player.GetPlayPosition(kind, place); });
}
ResultCode TQ_GetKeyFramePos(PlayerHandle handle, _TQ_POS_TYPE_ kind, uint32_t value, TQ_FRAME_POS* found) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.GetKeyFramePos(kind, value, found); });
}
ResultCode TQ_GetNextKeyFramePos(PlayerHandle handle, _TQ_POS_TYPE_ kind, uint32_t value, TQ_FRAME_POS* found) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.GetNextKeyFramePos(kind, value, found); });
}
ResultCode TQ_GetCurrentFrameInfo(PlayerHandle handle, _TQ_FRAME_INFO_* info) {
  if (!info) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) { return player.GetCurrentFrameInfo(info); });
}
ResultCode TQ_GetSystemTime(PlayerHandle handle, _TQ_SYSTEM_TIME_* time) {
  if (!time) return TQ_ERR_PARAM;
  _TQ_FRAME_INFO_ info;
  const ResultCode result = TQ_GetCurrentFrameInfo(handle, &info);
  if (result == TQ_OK) *time = info.time;
  return result;
}
ResultCode TQ_GetStreamAdditionalInfo(PlayerHandle handle, uint32_t kind, uint8_t* buffer, uint32_t* length) {
  return WithPlayer(handle, [&](CPlayer& player) {
    if (!length) return TQ_ERR_PARAM;
    const PlayState state = player.State();
    if (state == kOpened || state == kClosed || state == kStopped) return TQ_ERR_ORDER;
    return player.Renderer().Call(kPinVideo, TQ_ERR_ORDER, &IRenderer::GetStreamAdditionalInfo, kind, buffer, length);
  });
}
uint32_t TQ_CalculateFiletimeByGolbeTime(PlayerHandle handle, const _TQ_SYSTEM_TIME_* start,
                                         const _TQ_SYSTEM_TIME_* end) {
  if (!FindHandle(handle) || !start || !end) return 0;
  const int64_t span = Milliseconds(*end) - Milliseconds(*start);
  return span > 0 ? static_cast<uint32_t>(span) : 0;
}
ResultCode TQ_SetSyncGroup(PlayerHandle handle, uint32_t) {
  return WithPlayer(handle, [](CPlayer&) { return TQ_ERR_NOT_SUPPORTED; });
}
ResultCode TQ_SetSyncStartTime(PlayerHandle, const _TQ_SYSTEM_TIME_*) { return TQ_ERR_NOT_SUPPORTED; }
ResultCode TQ_SyncToAudio(PlayerHandle handle, int32_t flag) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.SyncToAudio(flag != 0); });
}
ResultCode TQ_SetSkipType(PlayerHandle handle, uint32_t type, int32_t on) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.SetSkipType(type, on != 0); });
}
ResultCode TQ_SetDecodeType(PlayerHandle handle, uint32_t type, uint32_t channel) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.SetDecodeType(type, channel); });
}

// ---- pictures, sound and display

ResultCode TQ_SetVideoWindow(PlayerHandle handle, WindowHandle window, uint32_t region) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.SetVideoWindow(window, region); });
}
ResultCode TQ_SetVideoDisplayRegion(PlayerHandle handle, const _TQ_RECT_* rect, uint32_t region) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.SetVideoDisplayRegion(rect, region); });
}
ResultCode TQ_SetVideoEffect(PlayerHandle handle, uint32_t effect, int32_t value, uint32_t region) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.SetVideoEffect(effect, value, region); });
}
ResultCode TQ_GetVideoEffect(PlayerHandle handle, uint32_t effect, int32_t* value, uint32_t region) {
  if (!value) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) { return player.GetVideoEffect(effect, value, region); });
}
ResultCode TQ_SetVideoPostProcess(PlayerHandle handle, uint32_t which, uint32_t value) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.Decoder().SetVideoPostProcess(which, value, 0); });
}
ResultCode TQ_GetVideoPostProcess(PlayerHandle handle, uint32_t which, uint32_t* value) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.Decoder().GetVideoPostProcess(which, value, 0); });
}
ResultCode TQ_GetPictureData(PlayerHandle handle, const PictureRequest& request) {
  if (!request.length) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) { return player.GetPictureData(request); });
}
ResultCode TQ_GetPictureFile(PlayerHandle handle, _TQ_PICTURE_ format, int32_t quality, const char* path) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.GetPictureFile(format, quality, path); });
}
ResultCode TQ_GetCropPictureData(PlayerHandle handle, _TQ_PICTURE_ format, int32_t quality, TQ_CROP_PIC_INFO* info) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.GetCropPictureData(format, quality, info); });
}
ResultCode TQ_SetVolume(PlayerHandle handle, uint16_t volume) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.Renderer().SetVolume(volume); });
}
ResultCode TQ_GetVolume(PlayerHandle handle, uint16_t* volume) {
  if (!volume) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) { return player.Renderer().GetVolume(volume); });
}
ResultCode TQ_AdjustWaveAudio(PlayerHandle handle, int32_t level) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.Renderer().AdjustWaveAudio(level); });
}
ResultCode TQ_RenderPrivateData(PlayerHandle handle, uint32_t types, int32_t on) {
  if (types < 1 || types > 32) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) {
    player.Renderer().NeedVideoRenderer();
    return player.Renderer().Call(kPinVideo, TQ_ERR_ORDER, &IRenderer::RenderPrivateData, types, on != 0);
  });
}
ResultCode TQ_RenderPrivateDataEx(PlayerHandle handle, uint32_t type, int32_t on, uint32_t value) {
  if (type < 1 || type > 32) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) {
    player.Renderer().NeedVideoRenderer();
    return player.Renderer().Call(kPinVideo, TQ_ERR_ORDER, &IRenderer::RenderPrivateDataEx, type, on != 0, value);
  });
}
ResultCode TQ_SetOverlayPriInfoFlag(PlayerHandle handle, uint32_t flags, int32_t on) {
  if (flags < 1 || flags > 32) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) {
    player.Renderer().NeedVideoRenderer();
    return player.Renderer().Call(kPinVideo, TQ_ERR_ORDER, &IRenderer::SetOverlayPriInfoFlag, flags, on != 0);
  });
}
ResultCode TQ_MotionFlow(PlayerHandle handle, uint32_t) {
  return WithPlayer(handle, [](CPlayer&) { return TQ_ERR_NOT_SUPPORTED; });
}
ResultCode TQ_SetPreRecordFlag(PlayerHandle handle, uint32_t on) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.SetPreRecordFlag(on); });
}
ResultCode TQ_GetRefValue(PlayerHandle handle, uint8_t* buffer, uint32_t* length) {
  if (!length) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) {
    const std::shared_ptr<ISource> source = player.Source().Get();
    return source ? source->GetRefValue(buffer, length) : TQ_ERR_NO_OBJECT;
  });
}
ResultCode TQ_GetRefValueEx(PlayerHandle handle, uint8_t* buffer, uint32_t* length) {
  if (!length) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) {
    const std::shared_ptr<ISource> source = player.Source().Get();
    return source ? source->GetRefValueEx(buffer, length) : TQ_ERR_NO_OBJECT;
  });
}
ResultCode TQ_SetRefValue(PlayerHandle handle, const uint8_t* buffer, uint32_t length) {
  if (!buffer || length == 0) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) {
    const std::shared_ptr<ISource> source = player.Source().Get();
    return source ? source->SetRefValue(buffer, length) : TQ_ERR_NO_OBJECT;
  });
}

// ---- callbacks

ResultCode TQ_RegisterFileIndexCB(PlayerHandle handle, FileIndexCB function, void* user) {
  return WithPlayer(handle, [&](CPlayer& player) {
    if (player.State() != kClosed) return TQ_ERR_ORDER;
    return player.Callbacks().file_index.Set(function, user), TQ_OK;
  });
}
ResultCode TQ_RegisterPlayEndCB(PlayerHandle handle, PlayEndCB function, void* user) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.Callbacks().play_end.Set(function, user), TQ_OK; });
}
ResultCode TQ_RegisterDecodeCB(PlayerHandle handle, DecodeCB function, void* user, uint32_t channel) {
  if (channel >= kMaxChannels) return TQ_ERR_PARAM;
  return WithPlayer(handle,
                    [&](CPlayer& player) { return player.Callbacks().decode[channel].Set(function, user), TQ_OK; });
}
ResultCode TQ_RegisterDisplayCB(PlayerHandle handle, DisplayCB function, void* user, uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  return WithPlayer(handle,
                    [&](CPlayer& player) { return player.Callbacks().display[region].Set(function, user), TQ_OK; });
}
ResultCode TQ_RegisterDisplayInnerCB(PlayerHandle handle, DisplayInnerCB function, void* user, uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  return WithPlayer(
      handle, [&](CPlayer& player) { return player.Callbacks().display_inner[region].Set(function, user), TQ_OK; });
}
ResultCode TQ_RegisterSourceBufCB(PlayerHandle handle, uint32_t threshold, SourceBufCB function, void* user) {
  return WithPlayer(handle, [&](CPlayer& player) {
    player.Callbacks().source_buffer_threshold = threshold;
    return player.Callbacks().source_buffer.Set(function, user), TQ_OK;
  });
}
ResultCode TQ_RegisterWatermarkCB(PlayerHandle handle, WatermarkCB function, void* user) {
  return WithPlayer(handle, [&](CPlayer& player) { return player.Callbacks().watermark.Set(function, user), TQ_OK; });
}
ResultCode TQ_RegisterEncryptTypeCB(PlayerHandle handle, uint32_t kind, EncryptTypeCB function, void* user) {
  if (kind > 1) return TQ_ERR_PARAM;
  return WithPlayer(handle, [&](CPlayer& player) {
    player.Callbacks().encrypt_type_kind = kind;
    return player.Callbacks().encrypt_type.Set(function, user), TQ_OK;
  });
}
ResultCode TQ_RegisterDrawCB(PlayerHandle handle, DrawCB function, void* user, uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  return WithPlayer(handle,
                    [&](CPlayer& player) { return player.Callbacks().draw[region].Set(function, user), TQ_OK; });
}
ResultCode TQ_RegisterIVSDrawFunCB(PlayerHandle handle, IVSDrawCB function, void* user, uint32_t region) {
  if (region >= kMaxRegions) return TQ_ERR_PARAM;
  return WithPlayer(handle,
                    [&](CPlayer& player) { return player.Callbacks().ivs_draw[region].Set(function, user), TQ_OK; });
}
ResultCode TQ_RegisterVideoDimensionCB(PlayerHandle handle, VideoDimensionCB function, void* user) {
  return WithPlayer(handle,
                    [&](CPlayer& player) { return player.Callbacks().video_dimension.Set(function, user), TQ_OK; });
}
ResultCode TQ_RegisterPreRecordCB(PlayerHandle handle, PreRecordCB function, void* user) {
  return WithPlayer(handle, [&](CPlayer& player) {
    if (!function) return player.Callbacks().pre_record.Set(nullptr, nullptr), TQ_OK;
    return player.RegisterPreRecordCB(function, user);
  });
}
// Types 7 and 2049 come from the renderer, all others from the splitter.
ResultCode TQ_RegisterAdditionDataCB(PlayerHandle handle, uint32_t type, AdditionDataCB function, void* user) {
  return WithPlayer(handle, [&](CPlayer& player) {
    PlayerCallbacks& callbacks = player.Callbacks();
    const bool text = type == 7 || type == 2049;
    (text ? callbacks.text_data_type : callbacks.addition_data_type) = type;
    return (text ? callbacks.text_data : callbacks.addition_data).Set(function, user), TQ_OK;
  });
}
ResultCode TQ_RegisterRunTimeInfoCB(PlayerHandle handle, RunTimeInfoCB function, void* user) {
  return TQ_RegisterRunTimeInfoCBEx(handle, 2, function, user);
}
ResultCode TQ_RegisterRunTimeInfoCBEx(PlayerHandle handle, int32_t module, RunTimeInfoCB function, void* user) {
  if (module != 0 && module != 2) return TQ_ERR_NOT_SUPPORTED;
  return WithPlayer(handle, [&](CPlayer& player) {
    PlayerCallbacks& callbacks = player.Callbacks();
    return (module == 0 ? callbacks.source_run_time : callbacks.decoder_run_time).Set(function, user), TQ_OK;
  });
}

}  // namespace tessel
