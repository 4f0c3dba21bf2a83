// The index of MPEG-2 program streams.
#pragma once

#include <optional>

#include "source/index/mpeg2_source.h"

namespace tessel {

class CMPEG2PSSource final : public Mpeg2Source {
  size_t ReadPacket(ByteSpan bytes) override;
  void Reset() override;
  size_t ReadPayload(ByteSpan bytes);
  size_t ReadPack(ByteSpan bytes);
  size_t ReadMap(ByteSpan bytes);
  size_t ReadVideo(ByteSpan bytes);
  size_t OnDamage(ByteSpan bytes);
  size_t Resynchronise(ByteSpan bytes);

  // The packet being read.
  size_t payload_left_ = 0;
  bool is_video_ = false;
  bool ends_picture_ = false;

  std::optional<uint64_t> pack_;  // where the pack lies that no picture has begun in
  size_t skipped_ = 0;            // bytes since the last packet that belong to none
};

}  // namespace tessel
