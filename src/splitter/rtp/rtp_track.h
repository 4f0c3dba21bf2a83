// The pictures or the sound of an RTP stream: the packets of one payload type, put in order and made into frames.
#pragma once

#include <cstdint>

#include "core/media/ids.h"
#include "splitter/rtp/packet_order.h"
#include "splitter/rtp/rtp_frame.h"

namespace tessel {

struct RtpTrackSpec {
  CodecId codec = kCodecNone;  // none: the track takes no packets
  uint8_t payload_type = 0;
  uint32_t ticks_per_second = 0;  // 0: the sample rate
};

class RtpTrackState {
 public:
  explicit RtpTrackState(const RtpTrackSpec& spec = {}) : spec_(spec) {}

  void Reset();  // other packets follow than those expected

  CodecId codec() const { return spec_.codec; }
  bool Takes(uint8_t payload_type) const;
  uint32_t TicksPerSecond() const;

  // Takes a packet. False: something comes before it, a complete frame or packets that were kept. Ask for these, then
  // come back with the same packet.
  bool Take(const RtpPacket& packet, ByteSpan bytes);
  // Takes a packet that came too early, when it is its turn now. False when there is none.
  bool TakeKept();
  // At the end of the data: takes what is kept, whatever is missing before it, and then ends the frame that no further
  // packet ends. Again after each frame; false when nothing is left.
  bool Flush();

  // The frame that is complete now, or null. It stays until the next packet is taken.
  RtpFrame* TakeFrame();
  // Whether something was lost since the last call.
  bool TakeLoss();

  DescriptorTrackInfo info;  // as header and descriptors say

 private:
  enum State { kGathering, kComplete, kTaken };

  bool TakeNext(const RtpPacket& packet);
  bool EndsAtNewStamp() const;
  void EndFrame();
  void Release();
  void SkipLost(uint16_t sequence);

  RtpTrackSpec spec_;
  PacketOrder order_;
  RtpFrame frame_;
  State state_ = kGathering;
  bool marks_frames_ = false;  // the sender marks the last packet of a frame
  bool lost_ = false;
};

}  // namespace tessel
