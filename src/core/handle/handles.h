// The players that live, by their handles.
#pragma once

#include <memory>

#include "core/handle/tq.h"
#include "core/os/port_lock.h"
#include "core/player/player.h"

namespace tessel {

struct HandleEntry {
  std::unique_ptr<PortLock> lock;  // null for direct handles; outlives the player
  std::unique_ptr<CPlayer> player;
  bool retired = false;
};

// Null for a handle that is not a living player's. The entry stays as long as the caller holds it.
std::shared_ptr<HandleEntry> FindHandle(PlayerHandle handle);

// Calls `operation` with the player behind the handle. Nothing it throws gets out.
template <class Operation>
ResultCode WithPlayer(PlayerHandle handle, Operation operation) {
  const std::shared_ptr<HandleEntry> entry = FindHandle(handle);
  if (!entry) return TQ_ERR_HANDLE;
  if (entry->lock && !entry->lock->Lock()) return TQ_ERR_ORDER;
  ResultCode result = TQ_ERR_ALLOC;
  try {
    result = operation(*entry->player);
  } catch (const std::exception&) {
  }
  if (entry->lock) entry->lock->Unlock();
  return result;
}

}  // namespace tessel
