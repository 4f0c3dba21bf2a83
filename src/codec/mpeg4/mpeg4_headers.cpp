#include "codec/mpeg4/mpeg4_headers.h"

#include <algorithm>
#include <bit>

#include "codec/mpeg4/mpeg4_tables.h"

namespace tessel {
namespace {

struct VopTime {
  uint64_t seconds = 0;  // modulo_time_base: whole seconds since a reference VOP
  uint32_t ticks = 0;
};

VopTime ReadTime(Mpeg4DecContext& context) {
  VopTime time;
  while (context.bits.Flag()) ++time.seconds;
  context.bits.Skip(1);
  time.ticks = context.bits.Bits(context.times.time_increment_bits);
  context.bits.Skip(1);
  return time;
}

void AdvanceTimes(Mpeg4Times& times, Mpeg4VopType type, VopTime time) {
  if (type == kMpeg4BVop) {
    times.vop_time = times.vop_time_increment_resolution * (times.prev_ref_time_base + time.seconds) + time.ticks;
    times.trb = static_cast<int32_t>(times.trd - times.ref_time + times.vop_time);
    return;
  }
  times.prev_ref_time_base = times.ref_time_base;
  times.ref_time_base += time.seconds;
  times.vop_time = times.vop_time_increment_resolution * times.ref_time_base + time.ticks;
  times.trd = static_cast<int32_t>(times.vop_time - times.ref_time);
  times.ref_time = times.vop_time;
}

void MeasureFields(const Mpeg4Times& times, Mpeg4FieldTimes& fields) {
  if (fields.frame_ticks == 0) fields.frame_ticks = std::max(times.trb, 0);
  const auto frames = [ticks = std::max(fields.frame_ticks, 1)](uint64_t time) { return (time + ticks / 2) / ticks; };
  const uint64_t older = frames(times.ref_time - times.trd);
  fields.trd = static_cast<int32_t>(2 * (frames(times.ref_time) - older));
  fields.trb = static_cast<int32_t>(2 * (frames(times.vop_time) - older));
}

void ReadIntraDcThreshold(Mpeg4DecContext& context) {
  static constexpr uint8_t kThresholds[8] = {32, 13, 15, 17, 19, 21, 23, 1};
  context.intra_dc_threshold = kThresholds[context.bits.Bits(3)];
}

void ReadQuantiser(Mpeg4DecContext& context) {
  context.quantiser = std::clamp(static_cast<int>(context.bits.Bits(context.quant_precision)), 1, 31);
}

}  // namespace

CodecResult Mpeg4ReadVisualObject(ByteSpan header) {
  constexpr uint32_t kVideo = 1;
  SliceReader bits(header);
  if (bits.Flag()) bits.Skip(4 + 3);  // version and priority
  return bits.Bits(4) == kVideo ? CODEC_OK : CODEC_ERR_BITSTREAM;
}

CodecResult Mpeg4ReadVol(Mpeg4DecContext& context, ByteSpan header) {
  const auto layer = ReadMpeg4ObjectLayer(header);
  if (!layer || layer->sprites || layer->rare_tools) return CODEC_ERR_UNSUPPORTED;
  const auto macroblocks = [](uint32_t samples) { return static_cast<int>(samples + 15) / 16; };
  if (macroblocks(layer->width) != context.mb_cols || macroblocks(layer->height) != context.mb_rows) {
    return CODEC_ERR_UNSUPPORTED;
  }
  context.has_layer = true;
  context.interlaced = layer->interlaced;
  context.quarter_sample = layer->quarter_sample;
  context.mpeg_quantisation = layer->mpeg_quantisation;
  context.quant_precision = layer->quant_precision;
  context.intra_matrix = layer->intra_matrix.value_or(kMpeg4DefaultIntraMatrix);
  context.inter_matrix = layer->inter_matrix.value_or(kMpeg4DefaultInterMatrix);
  context.times.vop_time_increment_resolution = layer->ticks_per_second;
  context.times.time_increment_bits = layer->time_increment_bits;
  context.field_times = {};
  return CODEC_OK;
}

CodecResult Mpeg4ReadVopHeader(Mpeg4DecContext& context, ByteSpan vop) {
  if (!context.has_layer) return CODEC_ERR_BITSTREAM;
  SliceReader& bits = context.bits = SliceReader(vop);
  const Mpeg4VopType type = context.vop_coding_type = static_cast<Mpeg4VopType>(bits.Bits(2));
  if (type == kMpeg4SpriteVop) return CODEC_ERR_BITSTREAM;
  const VopTime time = ReadTime(context);
  context.vop_coded = bits.Flag();
  if (bits.BitsLeft() < 0) return CODEC_ERR_BITSTREAM;  // the zeros after the end look like an uncoded VOP
  AdvanceTimes(context.times, type, time);
  if (type == kMpeg4BVop) MeasureFields(context.times, context.field_times);
  if (!context.vop_coded) return CODEC_OK;

  context.vop_rounding_type = type == kMpeg4PVop && bits.Flag();
  ReadIntraDcThreshold(context);
  context.top_field_first = context.interlaced && bits.Flag();
  context.alternate_vertical_scan_flag = context.interlaced && bits.Flag();
  ReadQuantiser(context);
  const int forward = context.vop_fcode_forward = type == kMpeg4IVop ? 1 : static_cast<int>(bits.Bits(3));
  const int backward = context.vop_fcode_backward = type == kMpeg4BVop ? static_cast<int>(bits.Bits(3)) : 1;
  context.resync_marker_bits = 16 + std::max({forward, backward, type == kMpeg4BVop ? 2 : 1});
  return forward != 0 && backward != 0 ? CODEC_OK : CODEC_ERR_BITSTREAM;
}

int Mpeg4ReadVideoPacketHeader(Mpeg4DecContext& context) {
  SliceReader& bits = context.bits;
  bits.Skip(1);
  bits.Align();
  bits.Skip(context.resync_marker_bits);
  const auto last = static_cast<uint32_t>(context.mb_count() - 1);
  const uint32_t first = std::min(bits.Bits(std::bit_width(last | 1)), last);
  ReadQuantiser(context);
  if (bits.Flag()) {  // header_extension_code: parts of the VOP header are repeated
    ReadTime(context);
    const uint32_t type = bits.Bits(2);
    ReadIntraDcThreshold(context);
    if (type != kMpeg4IVop) bits.Skip(type == kMpeg4BVop ? 6 : 3);  // the fcodes
  }
  return static_cast<int>(first);
}

}  // namespace tessel
