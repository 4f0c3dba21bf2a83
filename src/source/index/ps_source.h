// The index of MPEG-2 program streams. Those of recorders are stamped: their maps carry the date, their packs the frame
// number, and the place of a picture tells what it is: video data is read only behind a map, and none needs a key.
#pragma once

#include <optional>

#include "source/index/mpeg2_source.h"

namespace tessel {

class CMPEG2PSSource final : public Mpeg2Source {
  size_t ParsePacket(ByteSpan bytes) override;
  void ResetParser() override { state_ = {}; }
  size_t ParsePackHeader(ByteSpan bytes);
  bool ParseStreamMap(ByteSpan unit);
  bool ParsePES(ByteSpan unit);
  void LookForVideo(ByteSpan unit);
  PictureStart StartOfPicture(const PesHeader& header);
  bool IsStamped() const { return Program().has_time; }

  struct State {
    std::optional<uint64_t> pack;              // where the pack lies that no picture has begun in
    bool behind_map = false;                   // in that pack
    std::optional<uint32_t> pack_number;       // the last one that a pack has told
    std::optional<uint32_t> next_number;       // of the next picture
    std::optional<uint32_t> picture_number;    // of the last one
    std::optional<uint32_t> reference_number;  // of the last one with priority
  } state_;
};

}  // namespace tessel
