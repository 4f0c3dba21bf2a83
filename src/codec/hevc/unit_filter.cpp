#include "codec/hevc/unit_filter.h"

#include <bit>

#include "codec/hevc/bit_writer.h"
#include "core/bytes/annex_b.h"

namespace tessel {
namespace {

constexpr uint32_t RoundUp8(int32_t size) { return (static_cast<uint32_t>(size) + 7) & ~7u; }

void CopyBits(BitReader& from, uint64_t count, BitWriter& to) {
  for (; count > 32; count -= 32) to.Bits(from.Bits(32), 32);
  to.Bits(from.Bits(static_cast<int>(count)), static_cast<int>(count));
}

}  // namespace

UnitFilter::UnitFilter(int32_t width, int32_t height) : max_width_(RoundUp8(width)), max_height_(RoundUp8(height)) {}

void UnitFilter::Filter(ByteSpan unit, FilteredUnit& out) {
  out.bytes.clear();
  out.undecodable_leading = false;
  bool forbidden = false;
  size_t offset = 0;
  uint32_t type = 0;
  while (const size_t length = HEVCDEC_FindNalUnit(unit, &offset, &type)) {
    const ByteSpan nal = unit.subspan(offset, length);
    const ByteSpan payload = NalPayload(nal);
    unit = unit.subspan(offset + length);
    if (payload.size() < 2) continue;
    forbidden |= payload[0] >> 7 != 0;
    if (type == kNalSps && NalLayer(payload) == 0) {
      AppendSps(nal, out.bytes);
      continue;
    }
    out.bytes.insert(out.bytes.end(), nal.begin(), nal.end());
    if (NalLayer(payload) == 0) FollowSequence(type, payload, out);
  }
  if (forbidden || sps_too_large_) out.bytes.clear();
}

void UnitFilter::FollowSequence(uint32_t nal_type, ByteSpan payload, FilteredUnit& out) {
  if (nal_type == kNalEndOfSequence || nal_type == kNalEndOfBitstream) sequence_start_ = true;
  BitReader reader(payload.subspan(2));
  if (nal_type == kNalPps) {
    const PpsHead pps = ReadPpsHead(reader);
    if (reader.Ok() && pps.id < ppss_.size()) ppss_[pps.id] = pps;
  }
  if (!IsHevcSlice(nal_type) || !reader.Flag()) return;  // first_slice_segment_in_pic_flag
  if (nal_type >= kNalBlaFirst) {                        // NoRaslOutputFlag of H.265 8.1
    leading_lost_ = nal_type <= kNalBlaLast || (nal_type == kNalCra && sequence_start_);
  }
  sequence_start_ = false;
  out.undecodable_leading = leading_lost_ && (nal_type == kNalRaslN || nal_type == kNalRaslR);
}

// libavcodec holds pictures back for their display order as the SPS allows. With no reordering allowed they come out in
// decoding order; the pictures themselves stay the same.
void UnitFilter::AppendSps(ByteSpan nal, std::vector<uint8_t>& out) {
  const ByteSpan payload = NalPayload(nal);
  std::vector<uint8_t> rbsp(payload.begin(), payload.end());
  rbsp.resize(rbsp.size() - HEVCDEC_RemoveEmulationBytes(rbsp));
  while (!rbsp.empty() && rbsp.back() == 0) rbsp.pop_back();

  constexpr int kHeaderBits = 16;
  BitReader reader(rbsp);
  reader.Skip(kHeaderBits);
  const SpsHead head = ReadSpsHead(reader);
  const uint64_t head_bits = reader.BitsRead();

  BitReader source(rbsp);
  BitWriter sps;
  CopyBits(source, head_bits, sps);
  const bool each_sub_layer = source.Flag();
  sps.Bits(each_sub_layer, 1);
  for (uint32_t i = each_sub_layer ? 0 : head.max_sub_layers_minus1; i <= head.max_sub_layers_minus1; ++i) {
    sps.Ue(source.Ue());       // sps_max_dec_pic_buffering_minus1
    source.Ue(), source.Ue();  // sps_max_num_reorder_pics, sps_max_latency_increase_plus1
    sps.Ue(0), sps.Ue(0);
  }
  if (!source.Ok()) {  // cut short: libavcodec refuses it as well and keeps the one it has
    out.insert(out.end(), nal.begin(), nal.end());
    return;
  }
  sps_too_large_ = head.width - 1 >= max_width_ || head.height - 1 >= max_height_;  // 0 is no size either
  const uint64_t bits = rbsp.size() * 8 - std::countr_zero(rbsp.back());            // up to the stop bit
  if (bits > source.BitsRead()) CopyBits(source, bits - source.BitsRead(), sps);

  out.insert(out.end(), {0, 0, 0, 1});
  sps.AppendEscaped(out);
}

}  // namespace tessel
