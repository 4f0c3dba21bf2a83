// Tracks the sequence numbers of the packets of one payload type (RFC 3550, A.1).
#pragma once

#include <cstdint>
#include <cstdlib>
#include <optional>

#include "splitter/rtp/rtp_packet.h"

namespace tessel {

class PacketOrder {
 public:
  void Reset() { next_.reset(); }  // must be called after a jump in the stream, but not after a loss

  // Whether the packet must be dropped, because it is a duplicate or arrived too late.
  bool IsOld(const RtpPacket& packet, uint32_t ticks_per_second) const {
    constexpr uint32_t kOldestPackets = 100, kOldestMs = 500;  // larger differences mean that the sender has restarted
    const uint16_t age = next_.value_or(packet.sequence) - packet.sequence;
    if (age == 0 || age > kOldestPackets) return false;
    // A repeated number with a different stamp isn't a duplicate, because some senders don't number their packets.
    const int64_t oldest = age == 1 ? 0 : int64_t{kOldestMs} * (ticks_per_second / 1000);
    // An old packet may also have a later stamp, because pictures are not always sent in display order.
    return std::abs(int64_t{static_cast<int32_t>(packet.stamp - last_stamp_)}) <= oldest;
  }

  // Whether the packet has the same stamp as the previous one.
  bool SharesStamp(const RtpPacket& packet) const { return next_ && packet.stamp == last_stamp_; }

  // Whether no packet is missing before this one. False for the first packet.
  bool Follows(const RtpPacket& packet) const { return next_ == packet.sequence; }

  // Makes this the current packet, and returns how many packets are missing before it. A negative result means that the
  // sender has restarted or doesn't number its packets.
  int MoveTo(const RtpPacket& packet) {
    const int missing = static_cast<int16_t>(packet.sequence - next_.value_or(packet.sequence));
    next_ = packet.sequence;
    return missing;
  }
  // Marks the packet as processed, so that the one after it is expected next.
  void MovePast(const RtpPacket& packet) {
    next_ = static_cast<uint16_t>(packet.sequence + 1);
    last_stamp_ = packet.stamp;
  }

 private:
  std::optional<uint16_t> next_;
  uint32_t last_stamp_ = 0;
};

}  // namespace tessel
