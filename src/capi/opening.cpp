// Opening, the bytes of live streams, and closing.
#include <string_view>

#include "capi/port_call.h"
#include "capi/port_operations.h"
#include "core/media/media_header.h"

namespace tessel {
namespace {

constexpr uint32_t kUsualBuffer = 0x200000;

// Every open has one pump; the mode is what Kavra_SetStreamOpenMode chose.
ResultCode PrepareStream(CPortRecord& record, uint32_t buffer_size) {
  uint32_t streams = 0, mode = 0;
  ResultCode result = TQ_GetStreamMode(record.player, &streams, &mode);
  if (result == TQ_OK) result = TQ_SetStreamMode(record.player, 1, mode);
  if (result == TQ_OK) result = TQ_SetBufferValue(record.player, kBufferSource, buffer_size);
  return result;
}

ResultCode OpenStream(CPortRecord& record, const uint8_t* header, uint32_t length, uint32_t buffer_size) {
  ResultCode result = PrepareStream(record, buffer_size);
  const _TQ_STREAM_DATA_ data = {length, header};
  if (result == TQ_OK) result = TQ_OpenStream(record.player, &data);
  if (result == TQ_OK) record.open_mode = OpenMode::kStream;
  return result;
}

// Closes, and says whether it was what the caller took it for.
KAVRA_BOOL Close(int32_t port, OpenMode expected) {
  return Do(port, kEnds, [expected](CPortRecord& record) {
    const bool as_expected = record.open_mode == expected;
    TurnSoundOff(record);
    const ResultCode result = CloseInput(record);
    return result != TQ_OK || as_expected ? result : TQ_ERR_ORDER;
  });
}

// Does `open` with nothing open.
template <class Open>
KAVRA_BOOL OpenAnew(int32_t port, Open open) {
  return Do(port, kEnds, [&](CPortRecord& record) {
    if (record.open_mode != OpenMode::kNothing) {
      TurnSoundOff(record);
      if (const ResultCode result = CloseInput(record); result != TQ_OK) return result;
    }
    return open(record);
  });
}

// Older headers inside a stream are ordinary data.
bool IsNewHeader(const uint8_t* data, uint32_t length) {
  if (!data || length != kMediaHeaderSize) return false;
  const std::string_view magic(reinterpret_cast<const char*>(data), 4);
  return magic == "IMOZ" || magic == "4HOZ" || magic == "4MQZ";
}

// The stream goes on with another header: as if it had been closed and opened again by hand.
ResultCode Reopen(CPortRecord& record, const uint8_t* header) {
  const PlayerHandle player = record.player;
  bool same = false;
  if (TQ_CompareMediaHeader(player, header, kMediaHeaderSize, &same) == TQ_OK && same) return TQ_OK;
  if (record.open_mode != OpenMode::kStream) return TQ_ERR_ORDER;
  const ForeignWait wait(player);  // once for all steps: none may be refused after the first
  if (!wait.Allowed()) return TQ_ERR_ORDER;

  uint32_t streams = 0, mode = 0, buffer_size = 0;
  int32_t speed = 1;
  _TQ_DECRYPT_KEY_ key;
  uint8_t key_bytes[32];
  TQ_GetStreamMode(player, &streams, &mode);
  TQ_GetPreBufSize(player, &buffer_size);
  TQ_GetPlaySpeed(player, &speed);
  TQ_GetDecryptKey(player, &key, key_bytes);
  const WindowHandle window = record.window;
  const uint32_t addition_kind = record.callbacks->addition_kind;
  const auto draw = record.callbacks->draw[0].Get();
  const auto addition_data = record.callbacks->addition_data.Get();
  const auto private_data = record.callbacks->private_data.Get();
  const auto text = record.callbacks->text.Get();

  if (const ResultCode result = CloseInput(record); result != TQ_OK) return result;  // the port's sound stays on
  if (draw.function) SetDraw(record, 0, draw);
  if (text.function) SetText(record, text);
  if (private_data.function) SetPrivateData(record, private_data);
  if (addition_data.function) SetAddition(record, addition_kind, addition_data);
  if (key.key) TQ_SetDecryptKey(player, &key);
  TQ_SetStreamMode(player, 1, mode);

  ResultCode result = OpenStream(record, header, kMediaHeaderSize, buffer_size ? buffer_size : kUsualBuffer);
  if (result == TQ_OK) result = PlayIn(record, window);
  if (result == TQ_OK && speed != 1) result = TQ_SetPlaySpeed(player, speed);
  return result;
}

}  // namespace

ResultCode CloseInput(CPortRecord& record) {
  const ResultCode result = TQ_Close(record.player);
  if (result != TQ_OK) return result;
  record.open_mode = OpenMode::kNothing;
  record.ResetCallbacks();
  return TQ_OK;
}

}  // namespace tessel

using namespace tessel;

KAVRA_BOOL Kavra_OpenFile(int32_t port, const char* path) {
  return OpenAnew(port, [path](CPortRecord& record) {
    const ResultCode result = TQ_OpenFile(record.player, path);
    if (result == TQ_OK) record.open_mode = OpenMode::kFile;
    return result;
  });
}

KAVRA_BOOL Kavra_CloseFile(int32_t port) { return Close(port, OpenMode::kFile); }
KAVRA_BOOL Kavra_CloseStream(int32_t port) { return Close(port, OpenMode::kStream); }

KAVRA_BOOL Kavra_SetStreamOpenMode(int32_t port, uint32_t mode) {
  return Forward(port, kActs, TQ_SetStreamMode, 1, mode);
}

int32_t Kavra_GetStreamOpenMode(int32_t port) {
  return Ask<int32_t>(port, -1, [](CPortRecord& record, int32_t* answer) {
    uint32_t streams = 0, mode = 0;
    const ResultCode result = TQ_GetStreamMode(record.player, &streams, &mode);
    *answer = static_cast<int32_t>(mode);
    return result;
  });
}

KAVRA_BOOL Kavra_OpenStream(int32_t port, const uint8_t* header, uint32_t length, uint32_t buffer_size) {
  return OpenAnew(port, [=](CPortRecord& record) { return OpenStream(record, header, length, buffer_size); });
}

KAVRA_BOOL Kavra_OpenStreamAdvanced(int32_t port, int32_t kind, const _KAVRA_SESSION_INFO_* session,
                                    uint32_t buffer_size) {
  return OpenAnew(port, [=](CPortRecord& record) {
    if (!session || session->kind != 1 || !session->text) return TQ_ERR_PARAM;
    ResultCode result = PrepareStream(record, buffer_size);
    if (result == TQ_OK) result = TQ_OpenStreamAdvanced(record.player, kind, session->text, session->length);
    if (result == TQ_OK) record.open_mode = OpenMode::kStream;
    return result;
  });
}

KAVRA_BOOL Kavra_InputData(int32_t port, const uint8_t* data, uint32_t length) {
  return Do(port, kActs, [=](CPortRecord& record) {
    if (IsNewHeader(data, length)) return Reopen(record, data);
    const _TQ_STREAM_DATA_ bytes = {length, data};
    return TQ_InputData(record.player, &bytes);
  });
}

uint32_t Kavra_GetSourceBufferRemain(int32_t port) {
  return Ask<uint32_t>(port, 0xFFFFFFFF, [](CPortRecord& record, uint32_t* bytes) {
    return TQ_GetBufferValue(record.player, kBufferSourceRemain, bytes);
  });
}

KAVRA_BOOL Kavra_ResetSourceBuffer(int32_t port) { return Forward(port, kActs, TQ_ResetBuffer, kBufferSource); }
KAVRA_BOOL Kavra_ResetSourceBufFlag(int32_t port) { return Forward(port, kActs, TQ_ResetSourceBufFlag); }

KAVRA_BOOL Kavra_ResetBuffer(int32_t port, uint32_t kind) {
  return Do(port, kActs, [kind](CPortRecord& record) {
    switch (kind) {
      case KAVRA_BUFFER_SOURCE:
        return TQ_ResetBuffer(record.player, kBufferSource);
      case KAVRA_BUFFER_SOURCE_2:
        return TQ_ERR_NOT_SUPPORTED;
      case KAVRA_BUFFER_VIDEO:
        return TQ_ResetBuffer(record.player, kBufferVideo);
      case KAVRA_BUFFER_AUDIO:
        return TQ_ResetBuffer(record.player, kBufferAudio);
      default:
        return TQ_ERR_PARAM;
    }
  });
}

uint32_t Kavra_GetBufferValue(int32_t port, uint32_t kind) {
  return Ask<uint32_t>(port, 0xFFFFFFFF, [kind](CPortRecord& record, uint32_t* value) {
    constexpr _TQ_BUFFER_ kBuffers[] = {kBufferSource, kBufferSource,      kBufferVideo,
                                        kBufferAudio,  kBufferVideoRemain, kBufferAudioRemain};
    if (kind < KAVRA_BUFFER_SOURCE || kind > KAVRA_BUFFER_AUDIO_USED) return TQ_ERR_PARAM;
    return TQ_GetBufferValue(record.player, kBuffers[kind - 1], value);
  });
}
