// Makes elementary frames of the payloads of RTP packets.
#pragma once

#include <cstdint>

#include "format/ts_tables.h"
#include "format/frame_buffer.h"
#include "splitter/rtp/rtp_packet.h"

namespace tessel {

struct RtpFrame {
  FrameBuffer bytes;
  uint32_t stamp = 0;
  EncryptionType encryption = kNotEncrypted;
  bool has_picture = false;  // or sound; parameter sets alone wait for the picture that they belong to
  bool damaged = false;      // some of it did not come
  bool in_unit = false;      // the next packet brings more of the last NAL unit
  uint32_t missing = 0;      // bytes of an AAC frame that are still to come

  void Clear() {
    bytes.Clear();
    has_picture = damaged = in_unit = false;
    missing = 0;
  }
};

// False: the payload is damaged, or the frame has become too long. `info` is what descriptors say of the track.
bool AppendPayload(CodecId codec, const RtpPacket& packet, const DescriptorTrackInfo& info, RtpFrame* frame);

}  // namespace tessel
