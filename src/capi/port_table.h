// The 500 ports of the process, and which player each has.
#pragma once

#include <array>
#include <cstdint>
#include <mutex>

#include "capi/port_record.h"

namespace tessel {

class CPortTable {
 public:
  static CPortTable& Get();

  CPortRecord* Record(int32_t port) { return port >= 0 && port < KAVRA_MAX_PORTS ? &records_[port] : nullptr; }
  std::array<CPortRecord, KAVRA_MAX_PORTS>& Records() { return records_; }

  // Creates a player for the lowest free port and returns the port in *port. Fails if no port or memory is left.
  bool AllocatePort(int32_t* port);
  // Returns the port's player, which is created if there is none yet. Returns null if the port has been freed or memory
  // runs out.
  PlayerHandle GetPortHandle(CPortRecord& record);
  // Closes and destroys the port's player. The port stays invalid until AllocatePort returns it again. The caller must
  // hold the port lock.
  ResultCode ReleasePort(CPortRecord& record);

 private:
  CPortTable();
  bool Bind(CPortRecord& record);  // creates the port's player

  // Guards which player a port has. Players are created under it, but nothing waits for a player under it.
  std::mutex mutex_;
  std::array<CPortRecord, KAVRA_MAX_PORTS> records_;
};

// Returns whether `result` is TQ_OK. Any other result is stored for Kavra_GetLastError.
bool SetPortResult(int32_t port, ResultCode result);

}  // namespace tessel
