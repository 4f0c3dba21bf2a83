// Grants the right to run a control operation on a player. The constructor waits until the loops that must stop for it
// have finished their step. The right is refused if the calling thread would wait for itself, or if it is inside
// another player's callback and the wait could cause a deadlock.
#pragma once

#include <optional>

#include "base/os/port_lock.h"
#include "core/player/player.h"

namespace tessel {

class CPlayer::Control {
 public:
  enum Needs {
    kDisplay,   // stops only the display, while the pump continues
    kAllTurns,  // stops all loops, so that none of them uses the chain
    kThreads,   // allows the caller to end threads; always refused inside the player's own callbacks
  };

  Control(CPlayer& player, Needs needs) : link_(player.chain_.link), wait_(&player) {
    if (!wait_.Allowed()) return;
    granted_ = Take(player, needs);
  }
  ~Control() {
    flow_.reset();
    pump_.reset();
    display_.reset();
    link_.RingAll();
  }
  explicit operator bool() const { return granted_; }

 private:
  // Takes the turns in the lock order: display, pump, motion flow.
  bool Take(CPlayer& player, Needs needs) {
    if (needs == kThreads) return !InCallback::Of(&player);
    if (!display_.emplace(player.display_.GetTurn())) return false;
    if (needs == kDisplay) return true;
    if (!pump_.emplace(player.pump_.GetTurn())) return false;
    return static_cast<bool>(flow_.emplace(player.motion_flow_.GetTurn()));
  }

  PlayerLink& link_;
  ForeignWait wait_;
  std::optional<Turn::Hold> display_;
  std::optional<Turn::Hold> pump_;
  std::optional<Turn::Hold> flow_;
  bool granted_ = false;
};

}  // namespace tessel
