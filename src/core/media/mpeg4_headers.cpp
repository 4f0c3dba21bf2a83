#include "core/media/mpeg4_headers.h"

#include <bit>

#include "core/bytes/bit_reader.h"

namespace tessel {

bool ReadMpeg4ObjectLayer(ByteSpan header, FrameProbeInfo* info) {
  BitReader bits(header);
  bits.Bits(1 + 8);  // random_accessible_vol, video_object_type_indication
  uint32_t version = 1;
  if (bits.Flag()) {
    version = bits.Bits(4);
    bits.Bits(3);
  }
  if (bits.Bits(4) == 15) bits.Bits(16);                                         // aspect ratio
  if (bits.Flag()) {                                                             // vol_control_parameters
    bits.Bits(3);                                                                // chroma_format, low_delay
    if (bits.Flag()) bits.Skip(15 + 1 + 15 + 1 + 15 + 1 + 3 + 11 + 1 + 15 + 1);  // vbv_parameters
  }
  const uint32_t shape = bits.Bits(2);
  if (shape == 3 && version != 1) bits.Bits(4);
  bits.Bit();
  const uint32_t resolution = bits.Bits(16);  // ticks a second
  bits.Bit();
  uint32_t increment = 0;
  const bool fixed_rate = bits.Flag();
  if (fixed_rate) increment = bits.Bits(resolution > 2 ? std::bit_width(resolution - 1) : 1);
  if (shape != 0) return false;  // no size
  bits.Bit();
  const uint32_t width = bits.Bits(13);
  bits.Bit();
  const uint32_t height = bits.Bits(13);
  if (!bits.Ok() || width < 32 || height < 32) return false;
  info->width = width;
  info->height = height;
  info->interlaced = false;
  if (increment != 0) info->frame_rate = static_cast<float>(resolution) / static_cast<float>(increment);
  return true;
}

}  // namespace tessel
