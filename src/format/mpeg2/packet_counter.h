// The continuity counter of one stream's transport packets (ISO/IEC 13818-1, 2.4.3.3).
#pragma once

#include <cstdint>
#include <cstring>
#include <utility>

#include "format/ts_packets.h"

namespace tessel {

class PacketCounter {
 public:
  enum Verdict { kNext, kAgain, kGap };

  // Of a packet with payload; one after a gap may be offered again. Some writers' counters run wild or stand still, so
  // they count only once they have run right. `stands_still` is what all streams of the writer have shown.
  Verdict Take(const TsPacket& packet, bool* stands_still) {
    const uint64_t sample = SampleOf(packet.payload);
    const uint8_t step = (packet.counter - last_) & 15;
    last_ = packet.counter;
    const bool same = std::exchange(sample_, sample) == sample;
    if (!std::exchange(started_, true) || packet.discontinuity) return kNext;
    if (step == 1) {
      repeated_ = false;
      if (right_ < kEnough && ++right_ == kEnough) *stands_still = false;
      return kNext;
    }
    if (step == 0 && same && !*stands_still && !std::exchange(repeated_, true)) return kAgain;  // not more than twice
    if (right_ == kEnough) {
      started_ = false;
      return kGap;
    }
    *stands_still |= step == 0;
    right_ = 0;
    return kNext;
  }
  // Of the next packet, when it carries nothing but the middle of a PES packet.
  uint32_t NextHeader(uint16_t pid) const { return kTsSyncByte << 24 | pid << 8 | 0x10 | ((last_ + 1) & 15); }
  void Skip(ByteSpan packet) {
    last_ = (last_ + 1) & 15;
    sample_ = SampleOf(packet.subspan(4, kTsPacketSize - 4));
    repeated_ = false;
  }

  void Restart() { started_ = false; }  // other packets follow than those expected

 private:
  static constexpr uint8_t kEnough = 3;

  // Enough of the payload to know it again.
  static uint64_t SampleOf(ByteSpan payload) {
    uint64_t first = 0;
    if (payload.size() < sizeof first) return payload[0] + payload.size();
    std::memcpy(&first, payload.data(), sizeof first);
    return first;
  }

  bool started_ = false;
  bool repeated_ = false;
  uint8_t last_ = 0;
  uint8_t right_ = 0;  // steps in a row, up to kEnough
  uint64_t sample_ = 0;
};

}  // namespace tessel
