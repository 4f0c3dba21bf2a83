// Cuts frames into RTP packets, like a camera.
#pragma once

#include <vector>

#include "base/media/ids.h"
#include "support/byte_writer.h"

namespace tessel::test {

class RtpTrack {
 public:
  RtpTrack(CodecId codec, uint8_t payload_type, size_t largest_payload = 1400)
      : codec_(codec), payload_type_(payload_type), largest_(largest_payload) {}

  // Returns the packets of one frame. H.264, H.265 and SVAC must have start codes. Their small units get a packet each,
  // and large units are sent in fragments (RFC 6184 and 7798). AAC, MPEG audio and MPEG-2 get payload headers (RFC 3640
  // and 2250). JPEG must be baseline with the typical Huffman tables and the factors 2x1 or 2x2, 1x1, 1x1, because its
  // own header is not sent. All other codecs are sent without a payload header.
  std::vector<std::vector<uint8_t>> Packets(ByteSpan frame, uint32_t stamp);

  // Returns a packet of payload type 112 with private data in its header extension. `kind` is written to the profile
  // field of the extension.
  std::vector<uint8_t> PrivatePacket(uint16_t kind, ByteSpan data, uint32_t stamp, bool last);

 private:
  void Add(ByteSpan payload, ByteSpan header = {});
  void AddJpeg(ByteSpan picture);

  const CodecId codec_;
  const uint8_t payload_type_;
  const size_t largest_;
  uint16_t sequence_ = 65530;  // starts close to the wrap
  uint32_t stamp_ = 0;
  std::vector<std::vector<uint8_t>> packets_;
};

}  // namespace tessel::test
