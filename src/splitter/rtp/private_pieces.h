// Private data and stream descriptors of RTP streams. They lie in header extensions of packets that have no payload;
// long data takes several packets.
#pragma once

#include <array>
#include <cstdint>

#include "format/ts_tables.h"
#include "format/frame_buffer.h"
#include "splitter/rtp/rtp_packet.h"

namespace tessel {

struct PrivatePiece {
  uint32_t sub_type = 0;         // a PrivateType
  FrameBuffer* bytes = nullptr;  // null: nothing is complete; they stay until the next packet is taken
};

class PrivatePieces {
 public:
  static bool Takes(const RtpPacket& packet);

  // Descriptors go to the three records, data is gathered.
  PrivatePiece Take(const RtpPacket& packet, DescriptorGlobalInfo* program, DescriptorTrackInfo* video,
                    DescriptorTrackInfo* audio);
  void Reset();

 private:
  struct Gathered {
    FrameBuffer bytes;
    uint32_t sub_type = 0;
    uint32_t stamp = 0;
    bool open = false;  // more packets of it are expected
    bool damaged = false;
  };

  PrivatePiece Gather(const RtpPacket& packet, ByteSpan data);

  std::array<Gathered, 2> gathered_;  // one type of data comes in the middle of the others
  uint16_t last_sequence_ = 0;
};

}  // namespace tessel
