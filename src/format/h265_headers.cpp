#include "format/h265_headers.h"

#include "base/bytes/annex_b.h"
#include "base/bytes/bit_reader.h"

namespace tessel {
namespace {

constexpr uint32_t kMaxSize = 65535;

void SkipProfileTierLevel(BitReader& bits, int sub_layers) {
  bits.Skip(88 + 8);
  bool profile[7] = {}, level[7] = {};
  for (int i = 0; i < sub_layers; ++i) {
    profile[i] = bits.Flag();
    level[i] = bits.Flag();
  }
  if (sub_layers > 0) bits.Skip(2 * (8 - sub_layers));
  for (int i = 0; i < sub_layers; ++i) bits.Skip((profile[i] ? 88 : 0) + (level[i] ? 8 : 0));
}

}  // namespace

bool ReadH265Sequence(ByteSpan unit, FrameProbeInfo* info, H265Counting* counting) {
  BitReader bits(unit, BitReader::kSkipEmulation);
  bits.Skip(16 + 4);
  const int sub_layers = static_cast<int>(bits.Bits(3));  // sps_max_sub_layers_minus1
  bits.Bit();
  SkipProfileTierLevel(bits, sub_layers);
  bits.Ue();
  const uint32_t chroma_format = bits.Ue();
  const bool colour_planes = chroma_format == 3 && bits.Flag();
  const uint32_t width = bits.Ue();
  const uint32_t height = bits.Ue();
  uint64_t cropped_width = 0, cropped_height = 0;
  if (bits.Flag()) {  // conformance_window_flag
    cropped_width = uint64_t{bits.Ue()} + bits.Ue();
    cropped_height = uint64_t{bits.Ue()} + bits.Ue();
    if (chroma_format == 1 || chroma_format == 2) cropped_width *= 2;
    if (chroma_format == 1) cropped_height *= 2;
  }
  if (!bits.Ok() || width > kMaxSize || height > kMaxSize) return false;
  if (cropped_width >= width || cropped_height >= height) return false;
  info->width = width - static_cast<uint32_t>(cropped_width);
  info->height = height - static_cast<uint32_t>(cropped_height);
  if (!counting) return true;
  bits.Ue();  // bit depths
  bits.Ue();
  counting->colour_planes = colour_planes;
  counting->order_bits = static_cast<uint8_t>(4 + bits.Ue() % 13);
  return true;
}

void ReadH265PictureSet(ByteSpan unit, H265Counting* counting) {
  BitReader bits(unit, BitReader::kSkipEmulation);
  bits.Skip(16);
  bits.Ue();
  bits.Ue();
  bits.Bit();  // dependent_slice_segments_enabled_flag
  counting->output_flag = bits.Flag();
  counting->extra_bits = static_cast<uint8_t>(bits.Bits(3));
}

uint32_t ReadH265Order(ByteSpan unit, const H265Counting& counting) {
  BitReader bits(unit, BitReader::kSkipEmulation);
  const uint32_t type = bits.Bits(16) >> 9;
  if (IsHevcIdr(type)) return 0;
  bits.Bit();                                // first_slice_segment_in_pic_flag
  if (IsHevcRandomAccess(type)) bits.Bit();  // no_output_of_prior_pics_flag
  bits.Ue();                                 // slice_pic_parameter_set_id
  bits.Skip(counting.extra_bits);
  bits.Ue();  // slice_type
  if (counting.output_flag) bits.Bit();
  if (counting.colour_planes) bits.Bits(2);
  return bits.Bits(counting.order_bits);
}

FrameType ReadH265SliceType(ByteSpan unit) {
  BitReader bits(unit, BitReader::kSkipEmulation);
  bits.Bit();
  const uint32_t type = bits.Bits(6);
  const uint32_t layer = bits.Bits(6);
  bits.Bits(3);
  const bool first_slice = bits.Flag();
  if (layer != 0 || !first_slice) return FrameType{};
  if (IsHevcRandomAccess(type)) bits.Bit();  // no_output_of_prior_pics_flag
  bits.Ue();                                 // slice_pic_parameter_set_id
  const uint32_t slice_type = bits.Ue();
  if (!bits.Ok()) return FrameType{};
  switch (slice_type) {
    case 0:
      return kFrameB;
    case 1:
      return kFrameP;
    case 2:
      return kFrameI;
    default:
      return FrameType{};
  }
}

}  // namespace tessel
