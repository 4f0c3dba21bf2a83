// The pictures or the sound of an RTP stream: the packets of one payload type, put in order and made into frames.
#pragma once

#include <cstdint>

#include "core/media/media_header.h"
#include "splitter/rtp/packet_order.h"
#include "splitter/rtp/rtp_frame.h"

namespace tessel {

class RtpTrack {
 public:
  enum Kind { kPictures, kSound };
  explicit RtpTrack(Kind kind) : kind_(kind) {}

  // What the media header says of it; a track without a codec takes no packets.
  void Open(const MediaHeader& header);
  void Reset();  // other packets follow than those expected

  CodecId codec() const { return codec_; }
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

  const Kind kind_;
  CodecId codec_ = kCodecNone;
  uint8_t payload_type_ = 0;
  uint32_t ticks_per_second_ = 0;  // 0: the sample rate

  PacketOrder order_;
  RtpFrame frame_;
  State state_ = kGathering;
  bool marks_frames_ = false;  // the sender marks the last packet of a frame
  bool lost_ = false;
};

}  // namespace tessel
