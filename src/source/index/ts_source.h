// The index of MPEG-2 transport streams.
#pragma once

#include "source/index/mpeg2_source.h"

namespace tessel {

class CMPEG2TSSource final : public Mpeg2Source {
  ResultCode Describe() override;
  size_t ReadPacket(ByteSpan bytes) override;
  void ReadVideo(const TsPacket& packet);
  void ReadPrograms(ByteSpan bytes, const TsPacket& packet);
  void ReadMap(ByteSpan bytes, const TsPacket& packet);

  ProgramTable programs_;
  uint16_t program_ = 0;  // the one that is played; 0: none yet
  std::vector<uint8_t> program_packet_;
};

}  // namespace tessel
