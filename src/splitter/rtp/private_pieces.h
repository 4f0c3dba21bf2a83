// Private data and stream descriptors of RTP streams. They lie in header extensions of packets that have no payload;
// long data takes several packets.
#pragma once

#include <array>
#include <cstdint>

#include "format/frame_buffer.h"
#include "format/ts_tables.h"
#include "splitter/rtp/packet_order.h"

namespace tessel {

struct PrivatePiece {
  uint32_t sub_type = 0;         // a PrivateType
  FrameBuffer* bytes = nullptr;  // null: nothing is complete; they stay until the next packet is taken
};

class PrivatePieces {
 public:
  static constexpr uint8_t kPayloadType = 112;

  // Descriptors go to the three records, data is gathered. `is_next`: the number follows that of the last packet, of
  // whatever kind. Some senders count all of them together.
  PrivatePiece Take(const RtpPacket& packet, bool is_next, DescriptorGlobalInfo* program, DescriptorTrackInfo* video,
                    DescriptorTrackInfo* audio);
  void Reset();

 private:
  struct Gathered {
    FrameBuffer bytes;
    uint32_t sub_type = 0;
    uint32_t stamp = 0;
    bool open = false;     // more packets of it are expected
    bool damaged = false;  // some are missing; when it isn't open, maybe the first ones of the next piece
  };

  PrivatePiece Gather(const RtpPacket& packet, ByteSpan data);

  std::array<Gathered, 2> gathered_;  // one type of data comes in the middle of the others
  PacketOrder order_;
  struct {
    int missing = 0;     // packets
    uint32_t stamp = 0;  // of the packet after them
  } gap_;                // the last one
};

}  // namespace tessel
