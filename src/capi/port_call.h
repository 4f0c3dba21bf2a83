// Helpers for the exported functions that take a port. Most of these functions lock the port, call its player and store
// the reason for a failure.
#pragma once

#include <exception>
#include <optional>

#include "base/os/float_border.h"
#include "base/os/port_lock.h"
#include "capi/port_table.h"
#include "tessel/tessel.h"

namespace tessel {

// Most exported functions that return a number return this on failure.
inline constexpr uint32_t kNoValue = 0xFFFFFFFF;

// The kinds of exported functions, which behave differently inside a callback. docs/architecture.md explains the rules.
enum CallKind {
  kQuery,       // queries and snapshots, which are answered at once in the player's own callbacks
  kControl,     // settings, input and play control, which are refused if they might wait for the calling thread
  kRegister,    // registration of a callback, which waits until other threads have left the old one
  kEndThreads,  // anything that ends threads of the player, which is refused in the player's own callbacks
};

// The right to call a port's player, for as long as the guard exists. It holds the port lock, except for queries from
// the player's own callbacks.
class CPortGuard {
 public:
  CPortGuard(int32_t port, CallKind kind);
  ~CPortGuard();
  CPortGuard(const CPortGuard&) = delete;
  CPortGuard& operator=(const CPortGuard&) = delete;

  ResultCode Refusal() const { return refusal_; }  // TQ_OK if the player may be called
  CPortRecord& Record() const { return *record_; }

 private:
  ResultCode Enter(CallKind kind);

  const FloatBorder border_;
  CPortRecord* const record_;
  bool locked_ = false;
  std::optional<ForeignWait> wait_;
  ResultCode refusal_ = TQ_OK;
};

// Runs `operation` on the record of a port and returns its result, or the reason why the port's player may not be
// called. An exception is caught and returned as TQ_ERR_ALLOC.
template <class Operation>
ResultCode OnPort(int32_t port, CallKind kind, Operation operation) {
  const CPortGuard guard(port, kind);
  if (guard.Refusal() != TQ_OK) return guard.Refusal();
  try {
    return operation(guard.Record());
  } catch (const std::exception&) {
    return TQ_ERR_ALLOC;
  }
}

// The operation of exported functions that only check whether the port is valid.
inline ResultCode Nothing(CPortRecord&) { return TQ_OK; }

// Runs `operation` on a port, and stores a failure for Kavra_GetLastError.
template <class Operation>
KAVRA_BOOL Do(int32_t port, CallKind kind, Operation operation) {
  return SetPortResult(port, OnPort(port, kind, operation));
}

// Returns the value that operation(record, &value) gets from a port, or `failure` if it fails. The reason is stored for
// Kavra_GetLastError.
template <class Value, class Operation>
Value Query(int32_t port, Value failure, Operation operation) {
  Value value = failure;
  const ResultCode result = OnPort(port, kQuery, [&](CPortRecord& record) { return operation(record, &value); });
  return SetPortResult(port, result) ? value : failure;
}

// Calls one function of the port's player, and stores a failure for Kavra_GetLastError.
template <class... Parameters, class... Arguments>
KAVRA_BOOL Forward(int32_t port, CallKind kind, ResultCode (*function)(PlayerHandle, Parameters...),
                   Arguments... arguments) {
  return Do(port, kind, [&](CPortRecord& record) { return function(record.player, arguments...); });
}

}  // namespace tessel
