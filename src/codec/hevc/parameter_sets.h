// What the front reads in parameter sets and slice headers, before a decoder exists and while it runs. Every reader
// begins after the NAL unit header.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "base/bytes/bit_reader.h"
#include "base/media/picture_colours.h"
#include "codec/common/video_dec.h"
#include "codec/hevc/nal.h"

namespace tessel {

inline constexpr uint32_t kHevcSpsIds = 16, kHevcPpsIds = 64;  // How many ids the standard allows.

// The first elements of an SPS (H.265 7.3.2.2), up to sps_sub_layer_ordering_info_present_flag.
struct SpsHead {
  uint32_t max_sub_layers_minus1 = 0;
  uint32_t id = 0;
  uint32_t chroma_format_idc = 0;
  uint32_t width = 0;  // coded, not cropped
  uint32_t height = 0;
  uint32_t crop_left = 0;  // in units of the chroma format
  uint32_t crop_right = 0;
  uint32_t crop_top = 0;
  uint32_t crop_bottom = 0;
  uint32_t bit_depth_luma_minus8 = 0;
  uint32_t bit_depth_chroma_minus8 = 0;
  uint32_t log2_max_poc_lsb_minus4 = 0;
};
SpsHead ReadSpsHead(BitReader& rbsp);

// The pictures that stay references for a while (H.265 7.4.8): the earlier ones, then the later ones, the nearest
// first.
struct ShortTermReference {
  int64_t order_distance = 0;  // from the picture that names the set
  bool used = false;           // by that picture; else only kept for those after it
};
using ShortTermSet = std::vector<ShortTermReference>;
// `known` are the sets of the SPS before this one; none for a damaged set.
std::optional<ShortTermSet> ReadShortTermSet(BitReader& rbsp, const std::vector<ShortTermSet>& known, bool in_slice);

// An SPS up to the colours in its VUI; nothing after them matters here.
struct HevcSps : SpsHead {
  uint32_t reorder_depth = 0;  // of the highest sub-layer
  uint32_t log2_ctb_size = 0;
  std::vector<ShortTermSet> short_term_sets;
  bool has_long_term = false;       // references may stay for longer, which the slices tell
  uint32_t long_term_pictures = 0;  // that the SPS names
  PictureColours colours;
};
// False for a damaged SPS and for a stream that the library does not decode; the head is read in any case.
bool ReadSps(BitReader& rbsp, HevcSps* sps);

// The first elements of a PPS (H.265 7.3.2.3).
struct PpsHead {
  uint32_t id = 0;
  uint32_t sps_id = 0;
  bool output_flag_present = false;
  uint32_t extra_slice_header_bits = 0;
};
PpsHead ReadPpsHead(BitReader& pps);

// The PPSs that the decoder holds, by id.
using HevcPpsStore = std::array<std::optional<PpsHead>, kHevcPpsIds>;
const PpsHead* HEVCDEC_FindPps(const HevcPpsStore& store, uint32_t id);  // null when there is none

inline constexpr uint32_t kSliceTypeI = 2;  // B is 0 and P is 1.

// The first elements of a slice header (H.265 7.3.6.1).
struct SliceHead {
  bool first_in_picture = false;
  uint32_t pps_id = 0;
};
SliceHead ReadSliceHead(BitReader& slice, uint32_t nal_type);

// CODEC_OK with the slice_type, 0 for another slice than the picture's first, HEVCDEC_PPS_REJECTED for a PPS id that
// the probes do not take.
CodecResult HEVCDEC_ReadSliceType(const HevcPpsStore& store, BitReader& slice, uint32_t nal_type,
                                  uint32_t default_extra_bits, uint32_t* slice_type);

}  // namespace tessel
