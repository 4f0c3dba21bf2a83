// The continuity counter of one stream's transport packets (ISO/IEC 13818-1, 2.4.3.3).
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <utility>

#include "format/ts_packets.h"

namespace tessel {

class PacketCounter {
 public:
  enum Verdict { kNext, kAgain, kGap };

  // Of a packet with payload; one behind a gap may be offered again. Some writers' counters run wild or stand still, so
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
  void Restart() { started_ = false; }  // other packets follow than those expected

 private:
  static constexpr uint8_t kEnough = 3;

  // Enough of the payload to know it again.
  static uint64_t SampleOf(ByteSpan payload) {
    uint64_t first = 0;
    std::memcpy(&first, payload.data(), std::min(payload.size(), sizeof first));
    return first + payload.size();
  }

  bool started_ = false;
  bool repeated_ = false;
  uint8_t last_ = 0;
  uint8_t right_ = 0;  // steps in a row, up to kEnough
  uint64_t sample_ = 0;
};

}  // namespace tessel
