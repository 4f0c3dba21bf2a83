#include "splitter/rtp/packet_order.h"

#include <cstdlib>
#include <new>

namespace tessel {
namespace {

constexpr uint32_t kLongestWaitMs = 60;  // a few packets of sound, or two pictures
// Further back it is a sender that began anew (RFC 3550, A.1).
constexpr uint32_t kLatestPackets = 100;
constexpr uint32_t kLatestMs = 500;

// To either side: pictures that are shown later than the next ones are stamped ahead.
int64_t Distance(uint32_t a, uint32_t b) { return std::abs(int64_t{static_cast<int32_t>(a - b)}); }

}  // namespace

PacketOrder::Place PacketOrder::PlaceOf(const RtpPacket& packet, uint32_t ticks_per_ms) {
  if (!begun_) {
    begun_ = true;
    next_ = packet.sequence;
  }
  const uint16_t ahead = packet.sequence - next_, behind = next_ - packet.sequence;
  if (ahead == 0) return kNext;
  // The last number with another stamp is no copy either: that sender doesn't count.
  const int64_t latest = behind == 1 ? 0 : int64_t{kLatestMs} * ticks_per_ms;
  if (behind <= kLatestPackets && Distance(packet.stamp, last_stamp_) <= latest) return kLate;
  if (ahead >= kMostKept) return kLost;
  if (kept_count_ == 0) return kEarly;
  RtpPacket first_kept;
  ParseRtpPacket(kept_[FirstKept() % kMostKept], &first_kept);
  return Distance(packet.stamp, first_kept.stamp) > int64_t{kLongestWaitMs} * ticks_per_ms ? kLost : kEarly;
}

uint16_t PacketOrder::FirstKept() const {
  uint16_t sequence = next_;
  while (kept_[sequence % kMostKept].empty()) ++sequence;
  return sequence;
}

void PacketOrder::Advance(const RtpPacket& taken) {
  last_stamp_ = taken.stamp;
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
