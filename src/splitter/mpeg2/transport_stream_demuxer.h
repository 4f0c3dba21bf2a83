// Reads an MPEG-2 transport stream. Of several programs the first with pictures or sound is played.
#pragma once

#include "splitter/mpeg2/demuxer.h"

namespace tessel {

class TransportStreamDemuxer final : public PsTsDemuxContext {
 public:
  bool ReadPacket(PsTsDemuxIo* io) override;

 private:
  void ReadPayload(const TsPacket& packet, PsTsStreamRecord* stream, PsTsDemuxIo* io);
  void ReadPrograms(const TsPacket& packet);
  void ReadMap(const TsPacket& packet, PsTsDemuxIo* io);

  ProgramTable programs_;
  uint16_t played_ = 0;  // program number; 0: none yet
};

}  // namespace tessel
