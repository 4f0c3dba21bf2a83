// Private packets that come while a splitter waits for a key frame. Those with its stamp are its own; the others belong
// to pictures that are passed over.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "splitter/private_data.h"

namespace tessel {

class LeadingPackets {
 public:
  // `stamp` is the container's own: the time of the key frame is not known yet.
  void Keep(const PrivatePacket& packet, uint32_t stamp) {
    if (packet.bytes.size() > kLargestPacket) return;
    if (packets_.size() == kMostPackets) packets_.erase(packets_.begin());
    packets_.push_back({packet.sub_type, stamp, {packet.bytes.begin(), packet.bytes.end()}});
  }
  void Clear() { packets_.clear(); }

  // Calls `take` with those of the key frame, whose stamp is told in both forms, and forgets all.
  template <class Take>
  void Release(uint32_t stamp, uint32_t stamp_ms, Take take) {
    for (Kept& packet : std::exchange(packets_, {})) {
      if (packet.stamp == stamp) take(PrivatePacket{packet.sub_type, packet.bytes, stamp_ms});
    }
  }

 private:
  static constexpr size_t kMostPackets = 32, kLargestPacket = 256u << 10;

  struct Kept {
    uint32_t sub_type;
    uint32_t stamp;
    std::vector<uint8_t> bytes;
  };
  std::vector<Kept> packets_;
};

}  // namespace tessel
