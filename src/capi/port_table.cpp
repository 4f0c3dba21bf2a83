#include "capi/port_table.h"

#include <pthread.h>

#include <algorithm>
#include <cstddef>
#include <new>

namespace tessel {

// The table is never destroyed, because players may still run and call the application while the process ends.
CPortTable& CPortTable::Get() {
  alignas(CPortTable) static std::byte place[sizeof(CPortTable)];
  static CPortTable& table = *new (place) CPortTable;
  // A forked process recreates the locks, because it lacks the thread that may have held them.
  [[maybe_unused]] static const int forks = pthread_atfork(nullptr, nullptr, [] {
    new (&table.mutex_) std::mutex;
    for (CPortRecord& record : table.records_) new (&record.lock) PortLock;
  });
  return table;
}

CPortTable::CPortTable() {
  for (int32_t port = 0; port < KAVRA_MAX_PORTS; ++port) records_[port].port = port;
}

bool CPortTable::Bind(CPortRecord& record) {
  record.callbacks.reset(new (std::nothrow) AppCallbacks);
  PlayerHandle player = nullptr;
  if (!record.callbacks || TQ_CreateHandle(&player, kDirectHandle, record.port) != TQ_OK) return false;
  record.last_result = TQ_OK;
  record.freed = false;
  record.player = player;
  return true;
}

bool CPortTable::AllocatePort(int32_t* port) {
  if (!port) return false;
  std::lock_guard lock(mutex_);
  const auto free = std::ranges::find_if(records_, [](const CPortRecord& record) { return !record.player; });
  if (free == records_.end() || !Bind(*free)) return false;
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
  // The port keeps its player until the player's threads have ended, because their callbacks may still query it.
  if (const ResultCode result = TQ_Close(player); result != TQ_OK) return result;
  record.Reset();
  {
    std::lock_guard lock(mutex_);
    record.player = nullptr;
    record.freed = true;
  }
  return TQ_DestroyHandle(player);
}

bool SetPortResult(int32_t port, ResultCode result) {
  if (result == TQ_OK) return true;
  CPortRecord* const record = CPortTable::Get().Record(port);
  if (record && record->player) record->last_result = result;
  return false;
}

}  // namespace tessel
