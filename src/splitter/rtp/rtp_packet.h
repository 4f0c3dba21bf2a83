// The header of a packet of the Real-time Transport Protocol (RFC 3550, 5.1).
#pragma once

#include <cstdint>

#include "base/bytes/byte_reader.h"
#include "splitter/payload_decryption.h"

namespace tessel {

struct RtpPacket {
  uint8_t payload_type = 0;
  bool marker = false;
  uint16_t sequence = 0;
  uint32_t stamp = 0;
  uint16_t extension_kind = 0;  // "defined by profile" in the standard; 0 if there is no extension
  ByteSpan extension;
  EncryptionType encryption = kNotEncrypted;  // of the payload; cameras state it in an extension
  ByteSpan payload;
};

// Parses a packet. Its spans then point into `bytes`. Returns false if it is damaged or not an RTP packet.
bool ParseRtpPacket(ByteSpan bytes, RtpPacket* packet);

}  // namespace tessel
