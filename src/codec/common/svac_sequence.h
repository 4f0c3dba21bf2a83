// Reads those headers of SVAC, the surveillance codec of GB/T 25724, that both the frame probe and the decoder need.
#pragma once

#include <cstdint>
#include <optional>

#include "codec/common/slice_reader.h"

namespace tessel {

enum SvacNalType : uint32_t {
  kSvacSlice = 1,
  kSvacIdrSlice = 2,
  kSvacEnhancementSlice = 3,
  kSvacEnhancementIdrSlice = 4,
  kSvacExtension = 5,
  kSvacSps = 7,
  kSvacPps = 8,
  kSvacSecurity = 9,
};

struct SvacNalHeader {
  uint8_t byte = 0;

  uint32_t type() const { return byte >> 2 & 15; }
  bool authenticated() const { return byte & 1; }  // a byte with the length of the unit's trailer follows
  bool encrypted() const { return byte & 2; }
  size_t size() const { return authenticated() ? 2 : 1; }

  bool slice() const { return type() >= kSvacSlice && type() <= kSvacEnhancementIdrSlice; }
  bool idr() const { return type() == kSvacIdrSlice || type() == kSvacEnhancementIdrSlice; }
  bool enhancement() const { return type() == kSvacEnhancementSlice || type() == kSvacEnhancementIdrSlice; }
};

enum class SvacSliceType : uint8_t { kI, kP, kB };

constexpr SvacSliceType SvacSliceTypeOf(uint32_t slice_type) {
  if (slice_type == 2 || slice_type == 5) return SvacSliceType::kI;
  return slice_type == 0 || slice_type == 3 ? SvacSliceType::kP : SvacSliceType::kB;
}

struct SvacSps {
  uint32_t seq_parameter_set_id = 0;
  uint32_t chroma_format_idc = 0;
  uint32_t bit_depth_luma_minus8 = 0;  // only shifts QPs and filter thresholds; samples always have 8 bits
  uint32_t bit_depth_chroma_minus8 = 0;
  uint64_t pic_width_in_mbs = 0;  // of the base layer
  uint64_t pic_height_in_mbs = 0;
  bool frame_mbs_only_flag = false;
  bool roi_flag = false;
  bool spatial_layers_flag = false;  // there is an enhancement layer of twice the width and height
  uint32_t num_units_in_tick = 0;    // 0 if the stream has no timing
  uint32_t time_scale = 0;
  bool hrd_parameters_present_flag = false;  // an SPS with HRD parameters is not supported

  // The size of the largest layer, in luma samples.
  uint64_t width() const { return 16 * pic_width_in_mbs << spatial_layers_flag; }
  uint64_t height() const { return 16 * pic_height_in_mbs << spatial_layers_flag; }
};

// Reads an SPS, in which our cameras do not insert emulation bytes. If it was incomplete, bits.BitsLeft() is negative
// afterwards. An SPS with HRD parameters is only read up to them, and a message on standard output says that they are
// not supported.
SvacSps ReadSvacSps(SliceReader& bits);

// Returns the SPS before the first slice of an access unit. Returns nothing if there is none, or if it is damaged or
// unsupported.
std::optional<SvacSps> FindSvacSps(ByteSpan access_unit);

// Returns the position of the header byte of the first slice, or kNoStartCode if there is no slice.
size_t FindSvacSlice(ByteSpan access_unit);

// Reads the slice type from a unit of type kSvacSlice, which begins with its header byte. Returns nothing if the unit
// is too short. `interlaced` says whether the sequence may contain fields.
std::optional<SvacSliceType> ReadSvacSliceType(ByteSpan unit, bool interlaced);

}  // namespace tessel
