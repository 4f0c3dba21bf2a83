// Finds a video stamp in live bytes as they come in, without parsing the stream.
#pragma once

#include <cstdint>
#include <optional>

#include "base/bytes/byte_reader.h"
#include "base/media/media_info.h"
#include "base/media/place_counter.h"

namespace tessel {

class ArrivalStamps {
 public:
  explicit ArrivalStamps(const _TQ_MEDIA_INFO_& stream);

  // Milliseconds that are counted on as the splitter's are: the two are compared for weeks. Nothing when the bytes hold
  // no whole video stamp.
  std::optional<uint32_t> Find(ByteSpan bytes);

  bool HaveLeapt() const { return clock_.HasLeapt(); }  // the last one: the camera may have been started again

  SystemFormat Format() const { return format_; }

 private:
  SystemFormat format_;
  uint32_t video_codec_;
  PlaceCounter clock_;
};

}  // namespace tessel
