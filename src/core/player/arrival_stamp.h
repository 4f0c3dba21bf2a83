// Finds the stamps of pictures in live input as it arrives, without parsing the whole stream.
#pragma once

#include <cstdint>
#include <optional>

#include "base/bytes/byte_reader.h"
#include "base/media/media_info.h"

namespace tessel {

class ArrivalStamps {
 public:
  explicit ArrivalStamps(const _TQ_MEDIA_INFO_& stream);

  // Returns the first complete video stamp in the bytes, if there is one. It is in milliseconds and has the device's
  // own origin, like a picture's absolute stamp. `rest` receives the bytes in which the next one can be found.
  std::optional<uint32_t> Find(ByteSpan bytes, ByteSpan* rest = nullptr);

  SystemFormat Format() const { return format_; }

 private:
  SystemFormat format_;
  uint32_t video_codec_;
};

}  // namespace tessel
