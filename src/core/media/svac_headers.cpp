#include "core/media/svac_headers.h"

#include "core/bytes/bit_reader.h"
#include "core/os/print.h"

namespace tessel {

bool ReadSvacSequence(ByteSpan unit, FrameProbeInfo* info) {
  constexpr uint32_t kMaxSizeInBlocks = 2047;  // 65,504 pixels when doubled
  BitReader bits(unit);                        // parameter sets of SVAC have no emulation bytes
  bits.Bits(8 + 8);                            // profile, level
  bits.Ue();
  bits.Bits(2);
  bits.Ue();
  bits.Ue();
  const uint32_t width_in_blocks = bits.Ue();
  const uint32_t height_in_blocks = bits.Ue();
  const bool interlaced = !bits.Flag();
  bits.Bit();
  const uint32_t scale = bits.Flag() ? 32 : 16;
  uint32_t frame_rate = 0;
  if (bits.Flag()) {    // display information
    if (bits.Flag()) {  // timing
      const uint32_t units_in_tick = bits.Bits(32);
      const uint32_t time_scale = bits.Bits(32);
      bits.Bit();
      if (units_in_tick != 0) frame_rate = time_scale / units_in_tick;
    }
    if (bits.Flag()) {
      PrintText("Unsupported hrd_parameters_present_flag.\n");
      return false;
    }
  }
  if (!bits.Ok() || width_in_blocks >= kMaxSizeInBlocks || height_in_blocks >= kMaxSizeInBlocks) return false;
  info->width = (width_in_blocks + 1) * scale;
  info->height = (height_in_blocks + 1) * scale;
  info->interlaced = interlaced;
  info->frame_rate = static_cast<float>(frame_rate);
  return true;
}

FrameType ReadSvacSliceType(ByteSpan unit) {
  BitReader bits(unit, BitReader::kSkipEmulation);
  bits.Ue();
  bits.Bits(8);
  bits.Ue();
  switch (bits.Ue()) {
    case 0:
    case 3:
      return kFrameP;
    case 2:
    case 5:
      return kFrameI;
    default:
      return kFrameB;
  }
}

}  // namespace tessel
