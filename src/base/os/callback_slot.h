// Holds one callback of the application, with its user value.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>

#include "base/os/drop_exceptions.h"
#include "base/os/in_callback.h"
#include "base/os/port_lock.h"

namespace tessel {

// `Function` is a function pointer or a std::function. The lambda that is passed to Call supplies the arguments:
// slot.Call(player, [&](auto function, void* user) { function(handle, info, user); });
template <class Function>
class CallbackSlot {
 public:
  // Returns once no other thread is inside the old function, so that the application can then free what it used.
  void Set(Function function, void* user) {
    std::unique_lock lock(mutex_);
    function_ = function;
    user_ = user;
    const uint64_t age = ++age_;
    if (!OthersInside(age)) return;
    PortLock::Waits lends;
    left_.wait(lock, [&] { return !OthersInside(age); });
  }

  bool IsSet() {
    std::lock_guard lock(mutex_);
    return function_ != nullptr;
  }

  // Calls `invoke` with the function and its user value, or returns false if none is set. Drops exceptions, so that the
  // player continues.
  template <class Invoke>
  bool Call(const void* player, Invoke&& invoke) {
    Visit visit(*this);
    if (!visit.function) return false;
    InCallback mark(player);
    DropExceptions([&] { invoke(visit.function, visit.user); });
    return true;
  }

 private:
  struct Visit {  // a running call, in the linked list that starts at inside_
    explicit Visit(CallbackSlot& the_slot) : slot(the_slot) {
      std::lock_guard lock(slot.mutex_);
      function = slot.function_;
      user = slot.user_;
      age = slot.age_;
      next = slot.inside_;
      slot.inside_ = this;
    }
    ~Visit() {
      {
        std::lock_guard lock(slot.mutex_);
        Visit** link = &slot.inside_;
        while (*link != this) link = &(*link)->next;
        *link = next;
      }
      slot.left_.notify_all();
    }
    Visit(const Visit&) = delete;
    Visit& operator=(const Visit&) = delete;

    CallbackSlot& slot;
    Function function;
    void* user;
    uint64_t age;
    const std::thread::id thread = std::this_thread::get_id();
    Visit* next;
  };

  bool OthersInside(uint64_t age) const {
    for (const Visit* visit = inside_; visit; visit = visit->next) {
      if (visit->age < age && visit->thread != std::this_thread::get_id()) return true;
    }
    return false;
  }

  std::mutex mutex_;  // guards the fields below; not held while the application's function runs
  std::condition_variable left_;
  Function function_ = nullptr;
  void* user_ = nullptr;
  uint64_t age_ = 0;  // number of calls of Set
  Visit* inside_ = nullptr;
};

}  // namespace tessel
