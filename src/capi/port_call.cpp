#include "capi/port_call.h"

namespace tessel {

CPortGuard::CPortGuard(int32_t port, CallKind kind) : record_(CPortTable::Get().Record(port)) {
  refusal_ = TQ_ERR_HANDLE;
  if (!record_) return;
  const PlayerHandle bound = record_->player;
  if (bound && InCallback::Of(bound)) {
    // The player cannot end while this thread is in its callback: it stays without the lock too.
    refusal_ = kind == kEnds ? TQ_ERR_ORDER : TQ_OK;
    if (kind == kAsks || kind == kEnds) return;
  }
  refusal_ = TQ_ERR_ORDER;
  locked_ = record_->lock.Lock();
  if (!locked_) return;
  const PlayerHandle player = CPortTable::Get().GetPortHandle(*record_);
  if (!player) {
    refusal_ = TQ_ERR_HANDLE;
    return;
  }
  if (kind >= kWaits && !wait_.emplace(player).Allowed()) return;
  refusal_ = TQ_OK;
}

CPortGuard::~CPortGuard() {
  wait_.reset();
  if (locked_) record_->lock.Unlock();
}

}  // namespace tessel
