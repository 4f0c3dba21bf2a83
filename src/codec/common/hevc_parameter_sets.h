// Reads those parts of H.265's parameter sets and slice headers that both the frame probe and the decoder need. To read
// a NAL unit, the BitReader must begin after the unit's header.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/bytes/bit_reader.h"
#include "base/media/picture_colours.h"

namespace tessel {

void SkipProfileTierLevel(BitReader& rbsp, uint32_t max_sub_layers_minus1);  // H.265 7.3.3
// Reads how many pictures each sub-layer buffers and reorders, and sets `reorder_depth` to the value of the highest
// sub-layer. Returns false if a value is invalid, but reads the others all the same.
bool ReadOrderingInfo(BitReader& rbsp, uint32_t max_sub_layers_minus1, uint32_t* reorder_depth);

// The elements of an SPS (H.265 7.3.2.2) that precede sps_sub_layer_ordering_info_present_flag.
struct SpsHead {
  uint32_t max_sub_layers_minus1 = 0;
  uint32_t id = 0;
  uint32_t chroma_format_idc = 0;
  bool colour_planes = false;  // each plane is coded like a monochrome picture
  uint32_t width = 0;          // before cropping
  uint32_t height = 0;
  // The cropping, in units of SubWidthC and SubHeightC luma samples.
  uint32_t crop_left = 0;
  uint32_t crop_right = 0;
  uint32_t crop_top = 0;
  uint32_t crop_bottom = 0;
  uint32_t bit_depth_luma_minus8 = 0;
  uint32_t bit_depth_chroma_minus8 = 0;
  uint32_t log2_max_poc_lsb_minus4 = 0;
};
SpsHead ReadSpsHead(BitReader& rbsp);

// A picture in a short-term reference picture set (H.265 7.4.8).
struct ShortTermReference {
  int64_t order_distance = 0;  // from the picture that uses the set
  bool used = false;           // false if the picture is only kept for later ones to refer to
};
// Contains the earlier pictures and then the later ones, in both cases starting with the nearest.
using ShortTermSet = std::vector<ShortTermReference>;
// Reads a set from an SPS or a slice header. `known` holds the sets of the SPS that precede it. Returns nothing if the
// set is damaged.
std::optional<ShortTermSet> ReadShortTermSet(BitReader& rbsp, const std::vector<ShortTermSet>& known, bool in_slice);

// What is needed from an SPS. Nothing after the colours in its VUI is read.
struct HevcSps : SpsHead {
  uint32_t reorder_depth = 0;  // of the highest sub-layer
  uint32_t log2_ctb_size = 0;
  std::vector<ShortTermSet> short_term_sets;
  bool has_long_term = false;       // slices may use long-term references
  uint32_t long_term_pictures = 0;  // num_long_term_ref_pics_sps
  bool has_vui = false;
  PictureColours colours;
};
// Reads the part of an SPS that follows the head. Returns false if the SPS is damaged.
bool ReadSpsBody(BitReader& rbsp, HevcSps* sps);

// The first elements of a PPS (H.265 7.3.2.3).
struct PpsHead {
  uint32_t id = 0;
  uint32_t sps_id = 0;
  bool output_flag_present = false;
  uint32_t extra_slice_header_bits = 0;
};
PpsHead ReadPpsHead(BitReader& pps);

// The first elements of a slice header (H.265 7.3.6.1).
struct SliceHead {
  bool first_in_picture = false;
  uint32_t pps_id = 0;
};
SliceHead ReadSliceHead(BitReader& slice, uint32_t nal_type);

}  // namespace tessel
