// The right to a control operation of a player. Waits for the loops it needs; refused, at once, where the calling
// thread would wait for itself or, inside another player's callback, might close a circle.
#pragma once

#include <optional>

#include "core/os/port_lock.h"
#include "core/player/player.h"

namespace tessel {

class CPlayer::Control {
 public:
  enum Needs {
    kDisplay,    // the display stands still, the pump goes on
    kBothTurns,  // the chain is the caller's
    kThreads,    // ends threads: never from the player's own callbacks
  };

  Control(CPlayer& player, Needs needs) : wait_(&player) {
    if (!wait_.Allowed() || (needs == kThreads && InCallback::Of(&player))) return;
    if (needs == kThreads) {
      granted_ = true;
      return;
    }
    display_.emplace(player.display_turn_);
    if (!*display_) return;
    if (needs == kBothTurns) {
      pump_.emplace(player.pump_turn_);
      if (!*pump_) return;
    }
    granted_ = true;
    bell_ = &player.link_.bell;
  }
  ~Control() {
    pump_.reset();
    display_.reset();
    if (bell_) bell_->Ring();
  }
  explicit operator bool() const { return granted_; }

 private:
  ForeignWait wait_;
  std::optional<Turn::Hold> display_;
  std::optional<Turn::Hold> pump_;
  Bell* bell_ = nullptr;
  bool granted_ = false;
};

}  // namespace tessel
