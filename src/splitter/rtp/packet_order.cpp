#include "splitter/rtp/packet_order.h"

#include <cstdlib>
#include <new>

namespace tessel {

PacketOrder::Place PacketOrder::PlaceOf(const RtpPacket& packet, uint32_t longest_wait) {
  constexpr uint32_t kLatest = 100;  // further back it is a sender that began anew (RFC 3550, A.1)
  if (!begun_) {
    begun_ = true;
    next_ = packet.sequence;
  }
  const uint16_t ahead = packet.sequence - next_, behind = next_ - packet.sequence;
  if (ahead == 0) return kNext;
  if (behind <= kLatest) return kLate;
  if (ahead >= kMostKept) return kLost;
  if (kept_count_ == 0) return kEarly;
  constexpr size_t kStampAt = 4;
  const uint32_t since = LoadBe32(&kept_[FirstKept() % kMostKept][kStampAt]);
  // Pictures that are shown later than the next ones may be stamped ahead.
  return std::abs(int64_t{static_cast<int32_t>(packet.stamp - since)}) > longest_wait ? kLost : kEarly;
}

uint16_t PacketOrder::FirstKept() const {
  uint16_t sequence = next_;
  while (kept_[sequence % kMostKept].empty()) ++sequence;
  return sequence;
}

void PacketOrder::Advance() {
  std::vector<uint8_t>& kept = kept_[next_++ % kMostKept];
  if (kept.empty()) return;
  kept.clear();
  --kept_count_;
}

void PacketOrder::Keep(const RtpPacket& packet, ByteSpan bytes) {
  std::vector<uint8_t>& kept = kept_[packet.sequence % kMostKept];
  if (!kept.empty()) return;  // it came twice
  try {
    kept.assign(bytes.begin(), bytes.end());
  } catch (const std::bad_alloc&) {  // it counts as lost
    return;
  }
  ++kept_count_;
}

void PacketOrder::SkipLost(uint16_t sequence) { next_ = kept_count_ == 0 ? sequence : FirstKept(); }

void PacketOrder::Reset() {
  begun_ = false;
  for (std::vector<uint8_t>& kept : kept_) kept.clear();
  kept_count_ = 0;
}

}  // namespace tessel
