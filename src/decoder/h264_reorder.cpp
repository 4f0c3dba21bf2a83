#include "decoder/h264_reorder.h"

#include "core/bytes/bit_reader.h"

namespace tessel {
namespace {

constexpr uint32_t kMostFrames = 16;  // of any decoded picture buffer (H.264 A.3.1)

bool HasChromaFormat(uint32_t profile) {
  return profile == 100 || profile == 110 || profile == 122 || profile == 244 || profile == 44;
}

void SkipScalingLists(BitReader& bits, int lists) {  // H.264 7.3.2.1.1.1
  for (int list = 0; list < lists; ++list) {
    if (!bits.Flag()) continue;
    int32_t last = 8, next = 8;
    for (int i = 0; i < (list < 6 ? 16 : 64) && next != 0; ++i) {
      next = (last + bits.Se()) & 0xFF;
      if (next != 0) last = next;
    }
  }
}

void SkipPictureOrder(BitReader& bits, uint32_t type) {
  if (type == 0) bits.Ue();
  if (type != 1) return;
  bits.Bit();
  bits.Se(), bits.Se();
  for (uint32_t cycle = bits.Ue(); cycle > 0 && bits.Ok(); --cycle) bits.Se();
}

void SkipHrd(BitReader& bits) {  // H.264 E.1.2
  const uint32_t buffers = bits.Ue();
  bits.Skip(4 + 4);
  for (uint32_t i = 0; i <= buffers && bits.Ok(); ++i) bits.Ue(), bits.Ue(), bits.Skip(1);
  bits.Skip(4 * 5);
}

// H.264 E.1.1, from its first bit on.
std::optional<uint32_t> ReadVui(BitReader& bits) {
  if (bits.Flag() && bits.Bits(8) == 255) bits.Skip(32);  // aspect ratio
  if (bits.Flag()) bits.Skip(1);                          // overscan
  if (bits.Flag()) {                                      // video signal type
    bits.Skip(3 + 1);
    if (bits.Flag()) bits.Skip(24);
  }
  if (bits.Flag()) bits.Ue(), bits.Ue();    // chroma location
  if (bits.Flag()) bits.Skip(32 + 32 + 1);  // timing
  const bool nal_hrd = bits.Flag();
  if (nal_hrd) SkipHrd(bits);
  const bool vcl_hrd = bits.Flag();
  if (vcl_hrd) SkipHrd(bits);
  if (nal_hrd || vcl_hrd) bits.Skip(1);
  bits.Skip(1);                           // pic_struct_present_flag
  if (!bits.Flag()) return std::nullopt;  // bitstream_restriction_flag
  bits.Skip(1);
  for (int i = 0; i < 4; ++i) bits.Ue();
  const uint32_t reorder_frames = bits.Ue();
  if (!bits.Ok() || reorder_frames > kMostFrames) return std::nullopt;
  return reorder_frames;
}

}  // namespace

std::optional<uint32_t> ReadH264ReorderDepth(ByteSpan sequence) {  // H.264 7.3.2.1.1
  BitReader bits(sequence, BitReader::kSkipEmulation);
  const uint32_t profile = bits.Bits(8);
  bits.Skip(8 + 8);
  bits.Ue();  // seq_parameter_set_id
  if (HasChromaFormat(profile)) {
    const uint32_t chroma_format = bits.Ue();
    if (chroma_format == 3) bits.Skip(1);
    bits.Ue(), bits.Ue();  // bit depths
    bits.Skip(1);
    if (bits.Flag()) SkipScalingLists(bits, chroma_format == 3 ? 12 : 8);
  }
  bits.Ue();  // log2_max_frame_num_minus4
  const uint32_t order_type = bits.Ue();
  if (order_type == 2) return 0;  // shown as they are decoded (H.264 8.2.1.3)
  SkipPictureOrder(bits, order_type);
  bits.Ue();  // max_num_ref_frames
  bits.Skip(1);
  bits.Ue(), bits.Ue();            // size
  if (!bits.Flag()) bits.Skip(1);  // frame_mbs_only_flag, mb_adaptive_frame_field_flag
  bits.Skip(1);
  if (bits.Flag()) {  // cropping
    for (int i = 0; i < 4; ++i) bits.Ue();
  }
  return bits.Flag() ? ReadVui(bits) : std::nullopt;
}

}  // namespace tessel
