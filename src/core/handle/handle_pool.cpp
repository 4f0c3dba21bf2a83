#include "core/handle/handle_pool.h"

#include <pthread.h>

#include <new>
#include <vector>

namespace tessel {

// The pool is never destroyed, because players may still run and call the application while the process exits.
CHandlePool& CHandlePool::Get() {
  static CHandlePool& pool = *new CHandlePool;
  // The lock is recreated in a forked child, because a thread that held it during the fork does not exist there.
  [[maybe_unused]] static const int forks = pthread_atfork(nullptr, nullptr, [] { new (&pool.mutex_) std::mutex; });
  return pool;
}

PlayerHandle CHandlePool::Create(bool pooled) {
  if (pooled) Reap();
  const auto node = std::make_shared<HandlePoolNode>();
  if (pooled) node->lock.emplace();
  std::lock_guard lock(mutex_);
  nodes_[&node->player] = node;
  return &node->player;
}

std::shared_ptr<HandlePoolNode> CHandlePool::Find(PlayerHandle handle) {
  std::lock_guard lock(mutex_);
  const auto found = nodes_.find(handle);
  return found == nodes_.end() ? nullptr : found->second;
}

void CHandlePool::Remove(PlayerHandle handle) {
  decltype(nodes_)::node_type removed;  // destroyed after the unlock
  std::lock_guard lock(mutex_);
  removed = nodes_.extract(handle);
}

void CHandlePool::Retire(HandlePoolNode& node) {
  std::lock_guard lock(mutex_);
  node.retired = true;
}

// Destroys the retired players. Each is closed before it is removed. Otherwise, one of its own callbacks could hold the
// last reference, and the callback's thread would wait for itself. A player that cannot be closed from this thread
// stays until the next call.
void CHandlePool::Reap() {
  std::vector<PlayerHandle> retired;
  {
    std::lock_guard lock(mutex_);
    for (const auto& [handle, node] : nodes_) {
      if (node->retired) retired.push_back(handle);
    }
  }
  for (const PlayerHandle handle : retired) {
    const CHandleLock guard(handle, CHandleLock::kControl);
    if (guard.Refusal() != TQ_OK) continue;
    std::unique_lock lock(mutex_);
    if (!guard.Node().retired) continue;  // another thread removed it, and a new player now has the same address
    lock.unlock();
    if (guard.Node().player.Close() == TQ_OK) Remove(handle);
  }
}

CHandleLock::CHandleLock(PlayerHandle handle, Use use) : node_(CHandlePool::Get().Find(handle)) {
  if (!node_) {
    refusal_ = TQ_ERR_HANDLE;
    return;
  }
  const bool needs_lock = node_->lock && use != kUnlocked && (use != kQuery || !InCallback::Of(handle));
  locked_ = needs_lock && node_->lock->Lock();
  if (locked_ != needs_lock || (use == kRegister && !wait_.emplace(handle).Allowed())) refusal_ = TQ_ERR_ORDER;
}

CHandleLock::~CHandleLock() {
  wait_.reset();
  if (locked_) node_->lock->Unlock();
}

}  // namespace tessel
