// The 500 ports of the process: which player each has, and what the public functions keep beside it.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "capi/app_callbacks.h"
#include "core/handle/tq.h"
#include "core/os/port_lock.h"

namespace tessel {

inline constexpr int32_t kPorts = 500;

enum class OpenMode { kNothing, kFile, kStream };

struct CPortRecord {
  int32_t port = -1;
  PortLock lock;

  // Both change under the table's mutex.
  std::atomic<PlayerHandle> player{nullptr};
  bool freed = false;  // has no player until AllocatePort returns it again

  // Any thread, also player threads and callbacks that have no port lock.
  std::atomic<ResultCode> last_result{TQ_OK};  // of the last failure
  std::atomic<uint32_t> picture_width{0};      // as last reported by the player
  std::atomic<uint32_t> picture_height{0};
  std::atomic<int32_t> jpeg_quality{80};
  std::atomic<uint32_t> display_buffers{6};
  std::atomic<bool> sound_on{false};

  // With the port lock.
  OpenMode open_mode = OpenMode::kNothing;
  WindowHandle window = 0;       // given to Kavra_Play
  bool decode_only = false;      // a decode callback has taken the place of the window
  uint32_t decode_channels = 3;  // bits: 1 pictures, 2 sound

  std::unique_ptr<AppCallbacks> callbacks;  // as long as there is a player

  void SetJpegQuality(int32_t quality) { jpeg_quality = quality >= 0 && quality <= 100 ? quality : 80; }
  void SetDisplayBufCount(uint32_t count) { display_buffers = count >= 1 && count <= 50 ? count : 6; }
  uint32_t MapLastError() const;  // the public number of the last failure

  void ResetCallbacks();  // when a file or stream was closed
  void Reset();           // when the port is given back
};

class CPortTable {
 public:
  static CPortTable& Get();

  CPortRecord* Record(int32_t port) { return port >= 0 && port < kPorts ? &records_[port] : nullptr; }
  std::array<CPortRecord, kPorts>& Records() { return records_; }

  // Binds a new player to the lowest port without one.
  bool AllocatePort(int32_t* port);
  // The port's player, made when there is none yet; null when the port was freed or no player can be made.
  PlayerHandle GetPortHandle(CPortRecord& record);
  // Expects the port lock. Ends the player; the port is dead until AllocatePort returns it.
  ResultCode ReleasePort(CPortRecord& record);

 private:
  CPortTable();
  bool Bind(CPortRecord& record);

  std::mutex mutex_;  // guards which player a port has; players are made, but never waited for, under it
  std::array<CPortRecord, kPorts> records_;
};

// True for TQ_OK. Any other result is kept for Kavra_GetLastError when the port has a player.
bool SetPortResult(int32_t port, ResultCode result);

}  // namespace tessel
