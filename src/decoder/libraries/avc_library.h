// H.264 for the front end.
#pragma once

#include "decoder/libraries/nal_library.h"

namespace tessel {

class AvcLibrary : public NalLibrary {
 public:
  using NalLibrary::NalLibrary;
  std::unique_ptr<VideoCodec> CreateVideoCodec(const VideoStream& stream, const CodecLoad& load, Bell& bell) override;

 private:
  NalRole RoleOf(ByteSpan nal) const final;
  bool ReadStream(ByteSpan sequence_set, ByteSpan picture_set, VideoStream* stream) const final;
};

}  // namespace tessel
