// Reads an MPEG-2 transport stream. If it contains several programs, the first one with a stream of a known type is
// played.
#pragma once

#include "format/mpeg2/demuxer.h"

namespace tessel {

class TransportStreamDemuxer final : public PsTsDemuxContext {
 public:
  bool ReadPacket(PsTsDemuxIo* io) override;
  void LosePartialPacket(PsTsDemuxIo* io) override;
  void Reset() override;

 private:
  size_t FindPacket(ByteSpan bytes);
  bool IsExpected(uint32_t header);
  size_t PacketSize(ByteSpan bytes);
  void SkipPackets(PsTsDemuxIo* io);
  bool ReadPayload(const TsPacket& packet, PsTsStreamRecord* stream, PsTsDemuxIo* io);
  void ReadPrograms(const TsPacket& packet, ByteSpan bytes);
  bool ReadMap(const TsPacket& packet, PsTsDemuxIo* io);

  bool ends_in_packet_ = false;              // the input ends within a packet
  PsTsStreamRecord* last_stream_ = nullptr;  // the stream of the last packet
  bool counters_stuck_ = false;
  bool any_current_programs_ = false, any_current_map_ = false;  // a table has been read that applies immediately
  ProgramTable programs_;
  std::vector<uint8_t> program_packet_;  // the packet with the last program table
  uint16_t played_ = 0;                  // the number of the program being played; 0 if none has been chosen
  std::vector<uint8_t> map_packet_;      // the packet with the last map of the program being played
  TrackChoice map_tracks_;               // the track choice when the last map was read
};

}  // namespace tessel
