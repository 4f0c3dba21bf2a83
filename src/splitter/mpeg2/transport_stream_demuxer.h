// Reads an MPEG-2 transport stream. Of several programs the first with pictures or sound is played.
#pragma once

#include "splitter/mpeg2/demuxer.h"

namespace tessel {

class TransportStreamDemuxer final : public PsTsDemuxContext {
 public:
  bool ReadPacket(PsTsDemuxIo* io) override;

 private:
  static constexpr size_t kLargestMap = 1024;

  void ReadPayload(const TsPacket& packet, PsTsStreamRecord* stream, PsTsDemuxIo* io);
  void ReadPrograms(const TsPacket& packet);
  void ReadMap(const TsPacket& packet, TrackChoice choice);

  ProgramTable programs_;
  uint16_t played_ = 0;  // program number; 0: none yet

  std::array<uint8_t, kLargestMap + kTsPacketSize> section_;  // with what stands behind it in its last packet
  size_t section_size_ = 0;
  uint16_t section_pid_ = 0;
};

}  // namespace tessel
