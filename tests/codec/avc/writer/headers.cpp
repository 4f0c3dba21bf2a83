#include "codec/avc/writer/headers.h"

#include <algorithm>
#include <bit>

namespace tessel::test::avc {
namespace {

void WriteScaling(const ScalingLists& lists, size_t count, BitWriter& bits) {
  if (!bits.Flag(!lists.empty())) return;
  for (size_t i = 0; i < count; ++i) {
    if (!bits.Flag(lists[i].has_value())) continue;
    int last = 8;
    for (const int value : *lists[i]) {
      bits.Se(static_cast<int8_t>(value - last));
      last = value;
    }
    if (lists[i]->size() < (i < 6 ? 16 : 64)) bits.Se(static_cast<int8_t>(-last));
  }
}

// Writes a VUI. Its timing needs an emulation prevention byte, without which a slice would seem to start there.
void WriteVui(int reorder_frames, int ref_frames, BitWriter& bits) {
  bits.Bits(0b001, 3);    // no aspect ratio and no overscan, but a signal type
  bits.Bits(0b10111, 5);  // unspecified format, full range, with colours
  bits.Bits(0x010101, 24);
  bits.Bits(0b01, 2);  // no chroma location, but timing
  const auto to_next_byte = static_cast<int>(-bits.Position() % 8);
  bits.Bits(uint64_t{0x0000014180} << (24 - to_next_byte), 32 + 32);
  bits.Bits(0b00001, 5);  // no fixed rate, HRD or picture structure, but restrictions
  bits.Flag(true);
  for (const int value : {0, 0, 15, 15, reorder_frames, std::max(reorder_frames, ref_frames)}) bits.Ue(value);
}

void WriteWeights(const Slice& slice, BitWriter& bits) {
  for (const int denom : slice.log2_denom) bits.Ue(denom);
  for (int list = 0; list < slice.Lists(); ++list) {
    for (int ref = 0; ref < slice.refs[list]; ++ref) {
      for (const std::vector<int>& values : slice.weights[list][ref]) {
        bits.Flag(!values.empty());
        for (const int value : values) bits.Se(value);
      }
    }
  }
}

}  // namespace

void BitWriter::Bits(uint64_t value, int count) {
  while (count-- > 0) {
    if (free_bits_ == 0) {
      bytes.push_back(0);
      free_bits_ = 8;
    }
    bytes.back() |= static_cast<uint8_t>((value >> count & 1) << --free_bits_);
  }
}

void BitWriter::Ue(uint32_t value) {
  const uint64_t code = uint64_t{value} + 1;
  Bits(0, std::bit_width(code) - 1);
  Bits(code, std::bit_width(code));
}

void BitWriter::Align(bool bit) { Bits(bit ? 0xFF : 0, free_bits_); }

Bytes BitWriter::Unit(int nal_ref_idc, int nal_unit_type) const {
  Bytes unit = {0, 0, 0, 1, static_cast<uint8_t>(nal_ref_idc << 5 | nal_unit_type)};
  for (const uint8_t byte : bytes) {
    if (byte <= 3 && unit.end()[-1] == 0 && unit.end()[-2] == 0) unit.push_back(3);
    unit.push_back(byte);
  }
  return unit;
}

Bytes Write(const Sps& sps) {
  BitWriter bits;
  for (const int byte : {sps.profile, sps.constraint_flags, 40}) bits.Bits(byte, 8);
  bits.Ue(sps.id);
  if (sps.profile >= 100) {
    for (const int value : {sps.chroma_format, sps.bit_depth - 8, sps.bit_depth - 8}) bits.Ue(value);
    bits.Flag(false);
    WriteScaling(sps.scaling, 8, bits);
  }
  bits.Ue(sps.log2_max_frame_num - 4);
  bits.Ue(sps.order_type);
  if (sps.order_type == 0) bits.Ue(sps.log2_max_order - 4);
  if (sps.order_type == 1) {
    bits.Flag(false);
    bits.Se(sps.offset_for_non_ref);
    bits.Se(sps.offset_for_bottom);
    bits.Ue(static_cast<uint32_t>(sps.offsets_for_ref.size()));
    for (const int offset : sps.offsets_for_ref) bits.Se(offset);
  }
  bits.Ue(sps.ref_frames);
  bits.Flag(sps.gaps);
  bits.Ue(sps.mb_width - 1);
  bits.Ue((sps.mb_height >> sps.fields) - 1);
  if (!bits.Flag(!sps.fields)) bits.Flag(false);
  bits.Flag(sps.direct_8x8_inference);
  bits.Flag(!sps.crop.empty());
  for (const int offset : sps.crop) bits.Ue(offset);
  if (bits.Flag(sps.reorder_frames.has_value())) WriteVui(*sps.reorder_frames, sps.ref_frames, bits);
  bits.End();
  return bits.Unit(3, 7);
}

Bytes Write(const Pps& pps) {
  BitWriter bits;
  bits.Ue(pps.id);
  bits.Ue(pps.sps_id);
  bits.Flag(pps.cabac);
  bits.Flag(pps.bottom_order);
  bits.Ue(pps.slice_groups - 1);
  if (pps.slice_groups > 1) bits.Ue(1);  // dispersed
  for (const int count : pps.default_refs) bits.Ue(count - 1);
  bits.Flag(pps.weighted_p);
  bits.Bits(pps.weighted_b, 2);
  for (const int value : {pps.qp - 26, 0, pps.chroma_qp_offset[0]}) bits.Se(value);
  for (const bool flag : {true, pps.constrained_intra, pps.redundant_pictures}) bits.Flag(flag);
  if (pps.transform8x8 || !pps.scaling.empty() || pps.chroma_qp_offset[1] != pps.chroma_qp_offset[0]) {
    bits.Flag(pps.transform8x8);
    WriteScaling(pps.scaling, pps.transform8x8 ? 8 : 6, bits);
    bits.Se(pps.chroma_qp_offset[1]);
  }
  bits.End();
  return bits.Unit(3, 8);
}

void WriteHeader(const Sps& sps, const Pps& pps, const Slice& slice, BitWriter& bits) {
  for (const int value : {slice.first_mb, slice.type, pps.id}) bits.Ue(value);
  bits.Bits(slice.frame_num, sps.log2_max_frame_num);
  if (sps.fields && bits.Flag(slice.structure != kFrame)) bits.Flag(slice.structure == kBottom);
  if (slice.idr) bits.Ue(0);
  if (sps.order_type == 0) bits.Bits(static_cast<uint32_t>(slice.order[0]), sps.log2_max_order);
  if (sps.order_type == 1) bits.Se(slice.order[0]);
  if (sps.order_type != 2 && pps.bottom_order && slice.structure == kFrame) bits.Se(slice.order[1]);
  if (pps.redundant_pictures) bits.Ue(slice.redundant_pic_cnt);
  if (slice.type == kB) bits.Flag(slice.spatial_direct);
  if (slice.type != kI && bits.Flag(!std::equal(slice.refs, slice.refs + slice.Lists(), pps.default_refs))) {
    for (int list = 0; list < slice.Lists(); ++list) bits.Ue(slice.refs[list] - 1);
  }
  for (int list = 0; list < slice.Lists(); ++list) {
    if (!bits.Flag(!slice.list_commands[list].empty())) continue;
    for (const int value : slice.list_commands[list]) bits.Ue(value);
    bits.Ue(3);
  }
  if (slice.type == kP ? pps.weighted_p : slice.type == kB && pps.weighted_b == 1) WriteWeights(slice, bits);
  if (slice.reference && slice.idr) {
    bits.Bits(slice.long_term_idr, 2);
  } else if (slice.reference && bits.Flag(slice.marking.has_value())) {
    for (const int value : *slice.marking) bits.Ue(value);
    bits.Ue(0);
  }
  if (pps.cabac && slice.type != kI) bits.Ue(slice.cabac_init_idc);
  bits.Se(slice.qp - pps.qp);
  bits.Ue(slice.deblocking_idc);
  if (slice.deblocking_idc == 1) return;
  for (const int offset : slice.filter_offsets) bits.Se(offset);
}

}  // namespace tessel::test::avc
