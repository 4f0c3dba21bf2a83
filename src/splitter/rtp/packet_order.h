// Puts the packets of one stream in order. Networks let packets overtake others; what comes too early is kept until the
// missing ones are here, or until waiting for them would hold up the stream.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "splitter/rtp/rtp_packet.h"

namespace tessel {

class PacketOrder {
 public:
  enum Place {
    kNext,   // call Advance when it is taken
    kEarly,  // call Keep
    kLate,   // a copy of one that was taken, or given up already
    kLost,   // what is missing won't come: call SkipLost, and look at the kept packets before this one again
  };

  Place PlaceOf(const RtpPacket& packet, uint32_t ticks_per_ms);
  void Advance(const RtpPacket& taken);
  void Keep(const RtpPacket& packet, ByteSpan bytes);
  void SkipLost(uint16_t sequence);

  // The kept packet whose turn it is; empty when there is none. It stays until Advance.
  ByteSpan NextKept() const { return kept_count_ == 0 ? ByteSpan() : ByteSpan(kept_[next_ % kMostKept]); }
  bool HasKept() const { return kept_count_ != 0; }

  void Reset();

 private:
  static constexpr uint32_t kMostKept = 32;

  uint16_t FirstKept() const;  // in their order; there must be one

  bool begun_ = false;
  uint16_t next_ = 0;
  uint32_t last_stamp_ = 0;  // of the packet before that one

  std::array<std::vector<uint8_t>, kMostKept> kept_;  // by sequence number; empty: not here
  uint32_t kept_count_ = 0;
};

}  // namespace tessel
