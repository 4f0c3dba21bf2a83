#include "capi/port_table.h"

#include <algorithm>
#include <cstddef>
#include <new>

#include "tessel/tessel.h"

namespace tessel {

// Never destroyed: players may still run, and call the application, while the process ends.
CPortTable& CPortTable::Get() {
  alignas(CPortTable) static std::byte place[sizeof(CPortTable)];
  static CPortTable& table = *new (place) CPortTable;
  return table;
}

CPortTable::CPortTable() {
  for (int32_t port = 0; port < kPorts; ++port) records_[port].port = port;
}

bool CPortTable::Bind(CPortRecord& record) {
  record.callbacks.reset(new (std::nothrow) AppCallbacks);
  PlayerHandle player = nullptr;
  if (!record.callbacks || TQ_CreateHandle(&player, kDirectHandle, record.port) != TQ_OK) return false;
  record.freed = false;
  record.player = player;
  return true;
}

bool CPortTable::AllocatePort(int32_t* port) {
  if (!port) return false;
  std::lock_guard lock(mutex_);
  const auto free = std::ranges::find_if(records_, [](const CPortRecord& record) { return !record.player; });
  if (free == records_.end() || !Bind(*free)) return false;
  free->sound_on = false;
  *port = free->port;
  return true;
}

PlayerHandle CPortTable::GetPortHandle(CPortRecord& record) {
  if (const PlayerHandle player = record.player) return player;
  std::lock_guard lock(mutex_);
  if (!record.player && !record.freed) Bind(record);
  return record.player;
}

ResultCode CPortTable::ReleasePort(CPortRecord& record) {
  const PlayerHandle player = record.player;
  // Its callbacks may still ask the player while its threads end, so the port keeps it until then.
  if (const ResultCode result = TQ_Close(player); result != TQ_OK) return result;
  {
    std::lock_guard lock(mutex_);
    record.Reset();
    record.player = nullptr;
    record.freed = true;
  }
  return TQ_DestroyHandle(player);
}

void CPortRecord::ResetCallbacks() {
  callbacks->Clear();
  picture_width = picture_height = 0;
  jpeg_quality = 80;
  window = 0;
  decode_only = false;
  decode_channels = 3;
}

void CPortRecord::Reset() {
  ResetCallbacks();
  callbacks.reset();
  last_result = TQ_OK;
  display_buffers = 6;
  sound_on = false;
  open_mode = OpenMode::kNothing;
}

uint32_t CPortRecord::MapLastError() const {
  const ResultCode result = last_result;
  if ((result >= 0x500 && result <= 0x509) || (result >= 0x510 && result <= 0x515)) {  // of the fisheye functions
    return result < 0x510 ? 100 + result - 0x500 : 110 + result - 0x510;
  }
  switch (result) {
    case TQ_OK:
    case TQ_ERR_AUDIO_DEVICE:
      return KAVRA_NO_ERROR;
    case TQ_ERR_HANDLE:
      return KAVRA_ERR_PORT;
    case TQ_ERR_END_OF_DATA:
      return KAVRA_ERR_END_OF_DATA;
    case TQ_ERR_ALLOC:
      return KAVRA_ERR_MEMORY;
    case TQ_ERR_ORDER:
    case TQ_ERR_NO_OBJECT:
      return KAVRA_ERR_ORDER;
    case TQ_ERR_NEED_DATA:
      return KAVRA_ERR_NEED_DATA;
    case TQ_ERR_NO_ROOM:
    case TQ_ERR_VIDEO_OUT_FULL:
    case TQ_ERR_AUDIO_OUT_FULL:
      return KAVRA_ERR_FULL;
    case TQ_ERR_PARAM:
      return KAVRA_ERR_PARAM;
    case TQ_ERR_AUDIO_CODEC:
      return KAVRA_ERR_AUDIO_CODEC;
    case TQ_ERR_DECODE:
      return KAVRA_ERR_DECODE;
    case TQ_ERR_DISPLAY:
      return KAVRA_ERR_DISPLAY;
    case TQ_ERR_NO_KEY_FRAME:
      return KAVRA_ERR_NO_KEY_FRAME;
    case TQ_ERR_BUFFER_SMALL:
      return KAVRA_ERR_BUFFER_SMALL;
    default:
      return KAVRA_ERR_NOT_SUPPORTED;
  }
}

bool SetPortResult(int32_t port, ResultCode result) {
  if (result == TQ_OK) return true;
  CPortRecord* const record = CPortTable::Get().Record(port);
  if (record && record->player) record->last_result = result;
  return false;
}

}  // namespace tessel
