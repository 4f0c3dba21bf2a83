// Private packets that come while a splitter waits for a key frame. Those right in front of it are its own.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "splitter/private_data.h"

namespace tessel {

class LeadingPackets {
 public:
  void Keep(const PrivatePacket& packet) {
    if (packets_.size() == kMostPackets || packet.bytes.size() > kLargestPacket) return;
    packets_.push_back({packet.sub_type, packet.stamp_ms, {packet.bytes.begin(), packet.bytes.end()}});
  }
  void Clear() { packets_.clear(); }  // their picture is passed over

  // Calls `take` with those of that stamp, and forgets all.
  template <class Take>
  void Release(uint32_t stamp_ms, Take take) {
    for (Kept& packet : std::exchange(packets_, {})) {
      if (packet.stamp_ms == stamp_ms) take(PrivatePacket{packet.sub_type, packet.bytes, stamp_ms});
    }
  }

 private:
  static constexpr size_t kMostPackets = 32, kLargestPacket = 256u << 10;

  struct Kept {
    uint32_t sub_type;
    uint32_t stamp_ms;
    std::vector<uint8_t> bytes;
  };
  std::vector<Kept> packets_;
};

}  // namespace tessel
