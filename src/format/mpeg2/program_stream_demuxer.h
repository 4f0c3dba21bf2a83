// Reads an MPEG-2 program stream, which consists of packs of packets and is described by a stream map.
#pragma once

#include "format/mpeg2/demuxer.h"

namespace tessel {

class ProgramStreamDemuxer final : public PsTsDemuxContext {
 public:
  bool ReadPacket(PsTsDemuxIo* io) override;
  void LosePartialPacket(PsTsDemuxIo* io) override;
  void Reset() override;

 private:
  // Like ReadPacket, these functions return false if they need more bytes.
  bool ReadPack(PsTsDemuxIo* io);
  bool ReadMap(PsTsDemuxIo* io);
  bool BeginPes(PsTsDemuxIo* io);
  bool SkipPacket(ByteSpan bytes);
  bool ReadPayload(PsTsDemuxIo* io);
  bool Resynchronise(PsTsDemuxIo* io);
  bool WaitOrSkip(ResultCode result, PsTsDemuxIo* io);

  // The packet being read. Its payload is passed on as it arrives, so no buffer has to hold a whole packet.
  uint32_t payload_left_ = 0;
  PsTsStreamRecord* stream_ = nullptr;  // null if the payload is skipped
  bool is_open_ = false;                // the packet has no length, and ends where the next one begins
  bool in_pack_ = false;                // the header of a pack has been read

  std::optional<uint32_t> last_stamp_;  // the stamp of the last packet that had one
};

}  // namespace tessel
