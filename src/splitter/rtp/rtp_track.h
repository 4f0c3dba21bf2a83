// Assembles the packets of one payload type of an RTP stream, pictures or sound, into frames.
#pragma once

#include <cstdint>

#include "format/rtp_tracks.h"
#include "splitter/rtp/packet_order.h"
#include "splitter/rtp/rtp_frame.h"
#include "splitter/rtp/rtp_packet.h"

namespace tessel {

class RtpTrackState {
 public:
  explicit RtpTrackState(const RtpTrackSpec& spec = {}) : spec_(spec) {}

  void Reset();  // must be called after a jump in the stream, but not after a loss

  CodecId codec() const { return spec_.codec; }
  bool Takes(uint8_t payload_type) const;
  uint32_t TicksPerSecond() const;

  // Takes a packet. Returns false if a complete frame must be taken first, with TakeFrame. Then pass the same packet
  // again.
  bool Take(const RtpPacket& packet);
  // Completes the last frame at the end of the data. Returns false if there is none.
  bool Flush();

  // Returns the complete frame, or null if there is none. The frame is valid until the next packet is taken.
  RtpFrame* TakeFrame();
  // Whether anything has been lost since the last call.
  bool TakeLoss();

  DescriptorTrackInfo info;  // what the media header and the descriptors say about the track

 private:
  enum State { kGathering, kComplete, kTaken };

  bool EndsAtNewStamp() const;
  void EndFrame();
  void Release();
  void NoteLoss();

  RtpTrackSpec spec_;
  PacketOrder order_;
  RtpFrame frame_;
  State state_ = kGathering;
  bool marks_frames_ = false;  // the sender marks the last packet of a frame
  bool marks_slices_ = false;  // the sender marks the last packet of each slice
  bool lost_ = false;
};

}  // namespace tessel
