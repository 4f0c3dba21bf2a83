#include "format/h265_headers.h"

#include <algorithm>
#include <utility>

#include "base/bytes/annex_b.h"
#include "base/bytes/bit_reader.h"
#include "format/h264_headers.h"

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

void SkipSubLayerOrdering(BitReader& bits, int sub_layers) {
  const int told = bits.Flag() ? sub_layers + 1 : 1;
  for (int i = 0; i < 3 * told; ++i) bits.Ue();
}

void SkipScalingLists(BitReader& bits) {
  for (int size = 0; size < 4; ++size) {
    for (int matrix = 0; matrix < 6; matrix += size == 3 ? 3 : 1) {
      if (!bits.Flag()) {  // scaling_list_pred_mode_flag
        bits.Ue();
        continue;
      }
      const int values = std::min(64, 16 << 2 * size) + (size > 1 ? 1 : 0);
      for (int i = 0; i < values; ++i) bits.Se();
    }
  }
}

// 7.3.7. A set may be told by its difference from the one before, whose number of pictures must be known.
void SkipReferenceSets(BitReader& bits) {
  const uint32_t sets = std::min(bits.Ue(), 64u);
  uint32_t pictures = 0;
  for (uint32_t set = 0; set < sets && bits.Ok(); ++set) {
    if (set > 0 && bits.Flag()) {
      bits.Bit();
      bits.Ue();
      const uint32_t former = std::exchange(pictures, 0);
      for (uint32_t i = 0; i <= former; ++i) pictures += bits.Flag() || bits.Flag() ? 1 : 0;
      continue;
    }
    const uint32_t before = bits.Ue(), behind = bits.Ue();
    pictures = std::min(before, 16u) + std::min(behind, 16u);
    for (uint32_t i = 0; i < pictures; ++i) {
      bits.Ue();
      bits.Bit();
    }
  }
}

double ReadTiming(BitReader& bits) {
  if (!bits.Flag()) return 0;
  const uint32_t units_in_tick = bits.Bits(32);
  const uint32_t time_scale = bits.Bits(32);
  return bits.Ok() && units_in_tick != 0 ? static_cast<double>(time_scale) / units_in_tick : 0;
}

// What stands between the order count and the timing. 0 when there is none.
double ReadPictureRate(BitReader& bits, int sub_layers, int order_bits) {
  SkipSubLayerOrdering(bits, sub_layers);
  for (int i = 0; i < 6; ++i) bits.Ue();  // sizes and depths of blocks
  if (bits.Flag() && bits.Flag()) SkipScalingLists(bits);
  bits.Bits(2);
  if (bits.Flag()) {  // pcm_enabled_flag
    bits.Bits(8);
    bits.Ue();
    bits.Ue();
    bits.Bit();
  }
  SkipReferenceSets(bits);
  if (bits.Flag()) {  // long_term_ref_pics_present_flag
    const uint32_t pictures = std::min(bits.Ue(), 32u);
    bits.Skip(uint64_t{pictures} * static_cast<uint32_t>(order_bits + 1));
  }
  bits.Bits(2);
  if (!bits.Flag()) return 0;  // vui_parameters_present_flag
  SkipVideoUsability(bits);
  bits.Bits(3);
  if (bits.Flag()) {  // default_display_window_flag
    for (int i = 0; i < 4; ++i) bits.Ue();
  }
  return ReadTiming(bits);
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
  const double rate = ReadPictureRate(bits, sub_layers, counting->order_bits);
  if (rate > 0) counting->picture_rate = rate;
  return true;
}

void ReadH265VideoSet(ByteSpan unit, H265Counting* counting) {
  BitReader bits(unit, BitReader::kSkipEmulation);
  bits.Skip(16 + 12);
  const int sub_layers = static_cast<int>(bits.Bits(3));
  bits.Skip(1 + 16);
  SkipProfileTierLevel(bits, sub_layers);
  SkipSubLayerOrdering(bits, sub_layers);
  const uint32_t layers = bits.Bits(6) + 1;
  bits.Skip(uint64_t{layers} * std::min(bits.Ue(), 1023u));  // which of them are in each further set
  counting->picture_rate = ReadTiming(bits);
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
