#include "capi/port_call.h"

namespace tessel {

CPortGuard::CPortGuard(int32_t port, CallKind kind) : record_(CPortTable::Get().Record(port)) {
  refusal_ = record_ ? Enter(kind) : TQ_ERR_HANDLE;
}

CPortGuard::~CPortGuard() {
  wait_.reset();
  if (locked_) record_->lock.Unlock();
}

ResultCode CPortGuard::Enter(CallKind kind) {
  if (const PlayerHandle player = record_->player; player && InCallback::Of(player)) {
    if (kind == kQuery) return TQ_OK;  // the player cannot end while this thread is in its callback
    if (kind == kEndThreads) return TQ_ERR_ORDER;
  }
  locked_ = record_->lock.Lock(kind == kEndThreads);
  if (!locked_) return TQ_ERR_ORDER;
  const PlayerHandle player = CPortTable::Get().GetPortHandle(*record_);
  if (!player) return TQ_ERR_HANDLE;
  const bool waits = kind == kRegister || kind == kEndThreads;
  return !waits || wait_.emplace(player).Allowed() ? TQ_OK : TQ_ERR_ORDER;
}

}  // namespace tessel
