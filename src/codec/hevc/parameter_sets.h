// Reads parameter sets and slice headers, for the probes that run before a decoder exists and for the decoder itself.
// Every reader passed to these functions is positioned after the NAL unit header.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "codec/common/hevc_parameter_sets.h"
#include "codec/common/video_dec.h"
#include "codec/hevc/nal.h"

namespace tessel {

inline constexpr uint32_t kHevcSpsIds = 16, kHevcPpsIds = 64;  // how many ids the standard allows

// Returns false if the SPS is damaged or the library can't decode the stream. The SpsHead part of `sps` is written in
// either case.
bool ReadSps(BitReader& rbsp, HevcSps* sps);

// The PPSs received so far, indexed by id.
using HevcPpsStore = std::array<std::optional<PpsHead>, kHevcPpsIds>;
const PpsHead* HEVCDEC_FindPps(const HevcPpsStore& store, uint32_t id);  // returns null if there is none

inline constexpr uint32_t kSliceTypeI = 2;  // B is 0 and P is 1

// Reads the slice_type and returns CODEC_OK. Returns 0 if the slice is not the first of its picture, and
// HEVCDEC_PPS_REJECTED if the probes don't accept its PPS id. `default_extra_bits` is used as
// num_extra_slice_header_bits if the PPS is unknown.
CodecResult HEVCDEC_ReadSliceType(const HevcPpsStore& store, BitReader& slice, uint32_t nal_type,
                                  uint32_t default_extra_bits, uint32_t* slice_type);

}  // namespace tessel
