// Reads an MPEG-2 transport stream. Of several programs the first with pictures or sound is played.
#pragma once

#include "splitter/mpeg2/demuxer.h"

namespace tessel {

class TransportStreamDemuxer : public Demuxer {
 private:
  bool ReadPacket(ByteSpan bytes, TrackChoice choice, Step* step) override;
  bool ReadPayload(const TsPacket& packet, ElementaryStream* stream, Step* step);
  void ReadPrograms(const TsPacket& packet);
  void ReadMap(const TsPacket& packet, TrackChoice choice);
  bool Resynchronise(ByteSpan bytes, Step* step);

  ProgramTable programs_;
  uint16_t program_ = 0;  // the one that is played; 0: none yet

  std::array<uint8_t, 1024 + kTsPacketSize> section_;  // the largest map and what stands behind it in its last packet
  size_t section_size_ = 0;
  uint16_t section_pid_ = 0;
};

}  // namespace tessel
