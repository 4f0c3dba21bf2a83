// Finds players by their handles, and serialises the calls to those with pooled handles.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <unordered_map>

#include "base/os/port_lock.h"
#include "core/player/player.h"

namespace tessel {

struct HandlePoolNode {
  std::optional<PortLock> lock;  // only for pooled handles; declared first, so that it outlives the player
  CPlayer player;
  bool retired = false;  // guarded by the pool's lock
};

// Holds all players. Handles are only looked up, never dereferenced, so a call with a destroyed one can't crash.
class CHandlePool {
 public:
  static CHandlePool& Get();

  PlayerHandle Create(bool pooled);
  // Returns null if the handle is unknown. The player stays alive as long as the caller holds the result.
  std::shared_ptr<HandlePoolNode> Find(PlayerHandle handle);
  void Remove(PlayerHandle handle);
  void Retire(HandlePoolNode& node);  // the player is destroyed later, when another pooled handle is created

 private:
  void Reap();

  std::mutex mutex_;  // guards `nodes_` and their `retired`; no player is created, used or destroyed under it
  std::unordered_map<PlayerHandle, std::shared_ptr<HandlePoolNode>> nodes_;
};

inline bool IsValidHandle(PlayerHandle handle) { return CHandlePool::Get().Find(handle) != nullptr; }

// Serialises the calls to a pooled handle. Callers must serialise their calls to a direct handle themselves (see
// _THREAD_STATUS_ in tq.h).
class CHandleLock {
 public:
  enum Use {
    kUnlocked,  // the operation may run alongside any other
    kQuery,     // a query, which is answered at once inside the player's own callbacks
    kControl,   // any other operation
    kRegister,  // registers a callback, and also waits until other threads have left the old one
  };
  CHandleLock(PlayerHandle handle, Use use);
  ~CHandleLock();
  CHandleLock(const CHandleLock&) = delete;
  CHandleLock& operator=(const CHandleLock&) = delete;

  ResultCode Refusal() const { return refusal_; }  // TQ_OK if the call may proceed
  HandlePoolNode& Node() const { return *node_; }

 private:
  const std::shared_ptr<HandlePoolNode> node_;
  bool locked_ = false;
  std::optional<ForeignWait> wait_;
  ResultCode refusal_ = TQ_OK;
};

// Runs `operation` on the handle's player. Exceptions are caught and reported as TQ_ERR_ALLOC.
template <class Operation>
ResultCode WithPlayer(PlayerHandle handle, CHandleLock::Use use, Operation operation) {
  const CHandleLock lock(handle, use);
  if (lock.Refusal() != TQ_OK) return lock.Refusal();
  try {
    return operation(lock.Node().player);
  } catch (const std::exception&) {
    return TQ_ERR_ALLOC;
  }
}

}  // namespace tessel
