// What the public functions keep for one port beside its player.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "base/os/port_lock.h"
#include "capi/app_callbacks.h"
#include "core/handle/tq.h"

namespace tessel {

inline constexpr uint32_t kMainRegion = 0;  // of the display: the window of Kavra_Play

enum class OpenMode { kNothing, kFile, kStream };

using PublicError = uint32_t;  // KAVRA_ERR_...

struct CPortRecord {
  static constexpr int32_t kDefaultJpegQuality = 80;
  static constexpr uint32_t kBothStreams = KAVRA_STREAM_PICTURES | KAVRA_STREAM_SOUND;

  struct alignas(8) PictureSize {
    uint32_t width;
    uint32_t height;
  };

  int32_t port = -1;
  PortLock lock;  // one exported function at a time; every other lock may be taken under it

  // Both change under the table's mutex.
  std::atomic<PlayerHandle> player{nullptr};
  bool freed = false;  // has no player until AllocatePort returns it again

  // Any thread, also player threads and callbacks that have no port lock.
  std::atomic<ResultCode> last_result{TQ_OK};  // of the last failure
  std::atomic<PictureSize> picture_size{};     // as last reported by the player
  std::atomic<int32_t> jpeg_quality{kDefaultJpegQuality};

  // With the port lock.
  OpenMode open_mode = OpenMode::kNothing;
  WindowHandle window = 0;   // of the main region, also while a decode callback has its place
  bool decode_only = false;  // a decode callback has taken the place of the window
  bool sound_on = false;     // shared or exclusive
  uint32_t decode_streams = kBothStreams;

  std::unique_ptr<AppCallbacks> callbacks;  // as long as there is a player

  void SetJpegQuality(int32_t quality);  // one out of range is the default
  ResultCode SetDecCBStream(uint32_t streams);
  bool DecodeCallbackWants(uint32_t channel) const;

  PublicError MapLastError() const;

  void EndCallbacks();
  void ResetCallbacks();  // and what was set, when a file or stream was closed
  void Reset();           // when the port is given back
};

}  // namespace tessel
