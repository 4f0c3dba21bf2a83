// What the front reads in parameter sets and slice headers, before a decoder exists and while it runs.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "codec/common/video_dec.h"
#include "codec/hevc/nal.h"
#include "core/bytes/bit_reader.h"

namespace tessel {

// The first elements of an SPS (H.265 7.3.2.2), up to sps_sub_layer_ordering_info_present_flag.
struct SpsHead {
  uint32_t max_sub_layers_minus1 = 0;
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
// `rbsp` begins after the NAL unit header, emulation bytes removed.
SpsHead ReadSpsHead(BitReader& rbsp);

// The first elements of a PPS (H.265 7.3.2.3).
struct PpsHead {
  uint32_t id = 0;
  uint32_t extra_slice_header_bits = 0;
};
// `pps` begins after the NAL unit header.
PpsHead ReadPpsHead(BitReader& pps);

// The PPSs that the decoder holds, by id; the library decodes no higher ids.
using HevcPpsStore = std::array<std::optional<PpsHead>, 4>;
const PpsHead* HEVCDEC_FindPps(const HevcPpsStore& store, uint32_t id);  // null when there is none

// Reads the start of a slice header (H.265 7.3.6.1), beginning after the NAL unit header. CODEC_OK with the slice_type,
// 0 for another slice than the picture's first, HEVCDEC_PPS_REJECTED for a PPS id that the library does not decode.
CodecResult HEVCDEC_ReadSliceType(const HevcPpsStore& store, BitReader& slice, uint32_t nal_type,
                                  uint32_t default_extra_bits, uint32_t* slice_type);

}  // namespace tessel
