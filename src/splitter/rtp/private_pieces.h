// Collects the private data and stream descriptors of RTP streams, which are in the header extensions of packets
// without a payload. Long data spans several packets.
#pragma once

#include <array>
#include <cstdint>

#include "format/frame_buffer.h"
#include "format/mpeg2/tables.h"
#include "splitter/rtp/packet_order.h"

namespace tessel {

struct PrivatePiece {
  uint32_t sub_type = 0;         // a PrivateType
  FrameBuffer* bytes = nullptr;  // null if no piece is complete; valid until the next packet
};

class PrivatePieces {
 public:
  static constexpr uint8_t kPayloadType = 112;

  // Takes one packet. Writes its descriptors to the three records, and returns the private data that it completes, if
  // any. Some senders number packets of all kinds together. `is_next` says that the packet's number follows that of the
  // last packet of any kind, so that nothing is missing.
  PrivatePiece Take(const RtpPacket& packet, bool is_next, DescriptorGlobalInfo* program, DescriptorTrackInfo* video,
                    DescriptorTrackInfo* audio);
  void Reset();

 private:
  struct Gathered {
    FrameBuffer bytes;
    uint32_t sub_type = 0;
    uint32_t stamp = 0;
    bool open = false;  // more packets of the piece are expected
    // Whether packets are missing. If no piece is open, these may have been the first ones of the next piece.
    bool damaged = false;
  };

  PrivatePiece Gather(const RtpPacket& packet, ByteSpan data);

  std::array<Gathered, 2> gathered_;  // the second is for overlay pictures, which arrive in the middle of other data
  PacketOrder order_;
  // The last gap in the sequence numbers.
  struct {
    int missing = 0;     // in packets
    uint32_t stamp = 0;  // the stamp of the packet after the gap
  } gap_;
};

}  // namespace tessel
