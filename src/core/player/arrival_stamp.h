// Finds a video stamp in live bytes as they come in, without parsing the stream.
#pragma once

#include <cstdint>
#include <optional>

#include "base/bytes/byte_reader.h"
#include "base/media/media_info.h"

namespace tessel {

class ArrivalStamps {
 public:
  explicit ArrivalStamps(const _TQ_MEDIA_INFO_& stream);

  // Milliseconds as the device wrote them, to be compared with a picture's absolute stamp. Empty when the bytes hold no
  // whole video stamp.
  std::optional<uint32_t> Find(ByteSpan bytes);

  SystemFormat Format() const { return format_; }

 private:
  SystemFormat format_;
  uint32_t video_codec_;
};

}  // namespace tessel
