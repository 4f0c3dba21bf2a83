// The index of MPEG-2 transport streams.
#pragma once

#include <optional>
#include <vector>

#include "source/index/mpeg2_source.h"

namespace tessel {

class CMPEG2TSSource final : public Mpeg2Source {
  ResultCode GetFileInfo() override;
  size_t ParsePacket(ByteSpan bytes) override;
  void ResetParser() override { map_offset_.reset(); }
  void ParsePAT(ByteSpan bytes, const TsPacket& packet);
  void ParsePMT(ByteSpan bytes, const TsPacket& packet);
  void ParseVideo(const TsPacket& packet);
  PictureStart StartOfPicture(const PesHeader& header);

  bool video_paused_ = false;  // at the end of a PES packet, as far as can be told: sound then ends the picture
  ProgramTable programs_;
  uint16_t played_ = 0;                 // the program; 0: none yet
  std::vector<uint8_t> table_packet_;   // of the association table, until the description has it
  std::optional<uint64_t> map_offset_;  // of the last map, until a picture has begun behind it
};

}  // namespace tessel
