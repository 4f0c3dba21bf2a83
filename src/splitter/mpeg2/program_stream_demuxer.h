// Reads an MPEG-2 program stream: packs of packets, whose contents a stream map tells.
#pragma once

#include "splitter/mpeg2/demuxer.h"

namespace tessel {

class ProgramStreamDemuxer : public Demuxer {
 public:
  void Reset() override {
    Demuxer::Reset();
    payload_left_ = 0;
    skipped_ = 0;
  }

 private:
  bool ReadPacket(ByteSpan bytes, TrackChoice choice, Step* step) override;
  bool BeginPack(ByteSpan bytes, Step* step);
  bool BeginPes(ByteSpan bytes, Step* step);
  bool Skip(ByteSpan bytes);
  bool ReadPayload(ByteSpan bytes, Step* step);
  bool EndPes(Step* step);
  bool OnDamage(ByteSpan bytes, Step* step);
  bool Resynchronise(ByteSpan bytes, Step* step);

  // The packet being read. Its payload is taken as it comes: no buffer has to hold a whole packet.
  uint32_t payload_left_ = 0;
  ElementaryStream* stream_ = nullptr;  // null: the payload is skipped
  bool ends_frame_ = false;

  std::optional<uint32_t> last_stamp_;  // of any packet
  size_t skipped_ = 0;                  // bytes since the last packet that belong to none
};

}  // namespace tessel
