// Makes frames and pieces of private data of RTP packets, each after its length in 4 bytes, little-endian.
#pragma once

#include <optional>

#include "splitter/rtp/private_pieces.h"
#include "splitter/rtp/rtp_track.h"

namespace tessel {

struct RtpUnpackParam {
  RtpTrackSpec video;
  RtpTrackSpec audio;
  DescriptorTrackInfo sound;  // holds until a descriptor says otherwise
};

struct RtpUnpackContext {
  void Reset();  // other packets follow than those expected

  RtpTrackState video;
  RtpTrackState audio;
  PrivatePieces pieces;
  DescriptorGlobalInfo program;
  uint16_t last_sequence = 0;  // of any packet
};

struct RtpUnitRecord {
  CodecId codec = kCodecNone;
  uint32_t private_type = 0;  // of kCodecPrivate
  uint32_t stamp = 0;         // in ticks of its track; private data counts as pictures do
  EncryptionType encryption = kNotEncrypted;
  bool damaged = false;          // some of it did not come
  FrameBuffer* bytes = nullptr;  // stay until the next call
};

struct RtpUnpackIo {
  ByteSpan data;       // what was not consumed is left here
  bool flush = false;  // no data follows: what is gathered is complete

  // Written.
  std::optional<RtpUnitRecord> record;  // none: more bytes are needed
  bool lost = false;                    // packets of pictures, in front of the record or in it
};

RtpUnpackContext RTPUNPACK_Create(const RtpUnpackParam& param);
// Reads on until a unit is complete. What is no packet of one of the tracks is passed over.
void RTPUNPACK_Input(RtpUnpackIo* io, RtpUnpackContext* context);

}  // namespace tessel
