// Types a frame of elementary video without decoding it.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>

#include "base/bytes/byte_reader.h"
#include "base/media/ids.h"
#include "base/os/result_code.h"

namespace tessel {

// `types` are those of a codec's numbers from 0 on; 0 for a number behind them.
inline FrameType FrameTypeOf(uint32_t number, std::initializer_list<FrameType> types) {
  return number < types.size() ? types.begin()[number] : FrameType{};
}

// Fields that the frame says nothing about keep what the caller put there.
struct FrameProbeInfo {
  uint32_t width = 0;  // The shown size, without padding.
  uint32_t height = 0;
  uint32_t frame_type = 0;  // a FrameType; 0 = none seen
  bool interlaced = false;
  float frame_rate = 0;           // frames a second; H.264, MPEG-4 and SVAC only
  uint32_t reference_frames = 0;  // The most that a decoder keeps; H.264 only.
  bool number_gaps = true;        // The numbers of frames may leap without a loss; H.264 only.
  // MPEG-2 only, of the first picture: 1 top field, 2 bottom field, else 0; and what the fields of a frame share.
  uint32_t field = 0;
  uint32_t temporal_reference = 0;
};

// An MPEG-4 frame with no more bytes than this from its picture's start code on repeats the picture before it, whatever
// type it tells.
inline constexpr size_t kLongestEmptyMpeg4Picture = 10;

// `frame` is one access unit. Codecs 5, 6 and 0x100 expect it to begin with a start code (5 and 6 with the 4-byte
// form); codec 1 with its 20-byte picture header. H.265 parameter sets without a picture answer 0 and leave frame_type
// as it was. TQ_ERR_PARAM: not a frame of this codec, or a damaged parameter set. TQ_ERR_NOT_SUPPORTED: unknown codec,
// or no picture found; what parameter sets told before is in `info` all the same.
ResultCode GetFrameInfo(CodecId codec, ByteSpan frame, FrameProbeInfo* info);

// Sets `field` and `temporal_reference` from a picture header, after its start code.
void ReadMpeg2Field(ByteSpan picture, FrameProbeInfo* info);

// GetFrameInfo for the frames of one stream. An SVAC slice header can be read only by what the last sequence header
// said of interlacing, which GetFrameInfo takes from `info`.
class StreamProbe {
 public:
  ResultCode Probe(CodecId codec, ByteSpan frame, FrameProbeInfo* info);

 private:
  std::optional<bool> svac_interlaced_;  // Empty until a sequence header has told it.
};

}  // namespace tessel
