#include "codec/mpeg4/mpeg4_texture.h"

#include <algorithm>
#include <cstdlib>

#include "codec/common/scans.h"
#include "codec/mpeg4/mpeg4_coefficients.h"
#include "codec/mpeg4/mpeg4_tables.h"

namespace tessel {
namespace {

bool IsCoded(uint32_t cbp, int block) { return (cbp & 32 >> block) != 0; }

// Returns the scalers of the DC levels for a QP (table 7-1).
Mpeg4DcScalers DcScalersOf(int qp) {
  if (qp < 5) return {8, 8};
  if (qp < 25) return {qp < 9 ? 2 * qp : qp + 8, (qp + 13) / 2};
  return {2 * qp - 16, qp - 6};
}

int ReadDcDifference(SliceReader& bits, bool luma) {
  static constexpr CodeTable<11> kLumaSizes(kMpeg4DcSizeLumaWords, 0);
  static constexpr CodeTable<12> kChromaSizes(kMpeg4DcSizeChromaWords, 0);
  bits.Refill();
  const int size = luma ? kLumaSizes.Read(bits) : kChromaSizes.Read(bits);
  const auto value = static_cast<int>(bits.Window() >> 1 >> (63 - size));
  bits.Drop(size + (size > 8));  // long values are followed by a marker
  return 2 * value >> size ? value : value - (1 << size) + 1;
}

// --- Prediction of DC and AC levels (7.4.3) ---

struct Neighbour {
  const Mpeg4AcDcRecord* records;  // records of its six blocks
  int qp;
};

// Returns the macroblock that is `left` columns to the left and `up` rows above. Unless it is an intra macroblock of
// the same packet, returns a grey one instead.
Neighbour NeighbourOf(const Mpeg4DecContext& context, const Mpeg4MbCursor& at, int left, int up) {
  static constexpr Mpeg4AcDcRecord kGrey = {1024, {}, {}};
  static constexpr Mpeg4MbAcDc kNone = {kGrey, kGrey, kGrey, kGrey, kGrey, kGrey};
  const int number = at.number - left - up * context.mb_cols;
  if (at.x < left || number < at.packet_first_mb || !context.mb_info_current[number].intra()) {
    return {kNone.data(), at.qp};
  }
  return {context.acdc_rows[(at.y - up) & 1][at.x - left].data(), context.mb_info_current[number].qp};
}

struct Prediction {
  const Mpeg4AcDcRecord* source;
  int source_qp;
  bool from_above;  // otherwise from the left
};

// Chooses the block from which to predict, either above or to the left. The DC values of the neighbours decide: it is
// the direction in which they change less.
template <int Block>
Prediction Mpeg4IntraAcDcPredict(const Neighbour (&around)[2][2]) {  // indexes: steps up, steps to the left
  constexpr int kLeft = Block != 1 && Block != 3, kUp = Block != 2 && Block != 3;
  constexpr int kAcross = Block < 4 ? 1 : 0, kDown = Block < 4 ? 2 : 0;
  const Mpeg4AcDcRecord& a = around[0][kLeft].records[Block ^ kAcross];
  const Mpeg4AcDcRecord& b = around[kUp][kLeft].records[Block ^ kAcross ^ kDown];
  const Mpeg4AcDcRecord& c = around[kUp][0].records[Block ^ kDown];
  const bool from_above = std::abs(a.dc - b.dc) < std::abs(b.dc - c.dc);
  return {from_above ? &c : &a, from_above ? around[kUp][0].qp : around[0][kLeft].qp, from_above};
}

// Adds the prediction to the levels, and records the values from which later blocks are predicted.
void Mpeg4IntraAcDcApply(const Prediction& prediction, bool with_ac, int qp, int dc_scaler, int16_t* levels,
                         Mpeg4AcDcRecord& record) {
  levels[0] = static_cast<int16_t>(levels[0] + (prediction.source->dc + dc_scaler / 2) / dc_scaler);
  if (with_ac) {
    const auto& source = prediction.from_above ? prediction.source->row : prediction.source->column;
    const int step = prediction.from_above ? 1 : 8;
    for (int k = 0; k < 7; ++k) {
      int level = source[k];
      if (prediction.source_qp != qp) level = (level * prediction.source_qp + (level < 0 ? -qp : qp) / 2) / qp;
      levels[(k + 1) * step] = static_cast<int16_t>(levels[(k + 1) * step] + level);
    }
  }
  record.dc = static_cast<int16_t>(std::clamp(levels[0] * dc_scaler, -2048, 2047));
  for (int k = 0; k < 7; ++k) {
    record.row[k] = levels[k + 1];
    record.column[k] = levels[8 * (k + 1)];
  }
}

template <int Block>
bool DecodeIntraBlock(Mpeg4DecContext& context, const Mpeg4MbCursor& at, Mpeg4Texture texture,
                      const Neighbour (&around)[2][2], Mpeg4DcScalers scalers) {
  int16_t* const levels = context.coef_buffer + 64 * Block;
  const Prediction prediction = Mpeg4IntraAcDcPredict<Block>(around);
  if (texture.separate_dc) levels[0] = static_cast<int16_t>(ReadDcDifference(context.bits, Block < 4));
  if (IsCoded(texture.cbp, Block)) {
    const auto& predicted_scan = prediction.from_above ? kMpeg4HorizontalScan : kAlternateScan;
    const auto& scan = context.alternate_vertical_scan_flag ? kAlternateScan
                       : texture.ac_pred_flag               ? predicted_scan
                                                            : kZigzag;
    if (!Mpeg4DecodeIntraCoeffs(context.bits, levels, scan.data(), texture.separate_dc)) return false;
  }
  Mpeg4IntraAcDcApply(prediction, texture.ac_pred_flag, at.qp, Block < 4 ? scalers.luma : scalers.chroma, levels,
                      context.acdc_rows[at.y & 1][at.x][Block]);
  return true;
}

}  // namespace

bool Mpeg4DecodeIntraMb(Mpeg4DecContext& context, const Mpeg4MbCursor& at, Mpeg4Texture texture) {
  const Neighbour around[2][2] = {{{context.acdc_rows[at.y & 1][at.x].data(), at.qp}, NeighbourOf(context, at, 1, 0)},
                                  {NeighbourOf(context, at, 0, 1), NeighbourOf(context, at, 1, 1)}};
  const Mpeg4DcScalers scalers = DcScalersOf(at.qp);
  const auto decode = [&]<int... Block>(std::integer_sequence<int, Block...>) {
    return (DecodeIntraBlock<Block>(context, at, texture, around, scalers) && ...);
  };
  if (!decode(std::make_integer_sequence<int, kMpeg4Blocks>())) return false;
  int16_t* const blocks = context.coef_buffer;
  if (context.wm_enabled && context.vop_coding_type == kMpeg4IVop) context.watermark.Mpeg4ExtractWatermarkBits(blocks);

  const Mpeg4KernelTable& kernels = *context.kernels;
  const auto dequantise = context.mpeg_quantisation ? kernels.Mpeg4DequantIntraMpeg : kernels.Mpeg4DequantIntraH263;
  dequantise(blocks, at.qp, scalers, context.intra_matrix.data());
  BlockPlaces all;
  const int count =
      ListBlocks(context.frame_current, context.stride, 16 * at.x, 16 * at.y, 0b111111, texture.field_dct, all);
  kernels.Mpeg4IdctPut(blocks, all.data(), count);
  return true;
}

bool Mpeg4DecodeInterResidual(Mpeg4DecContext& context, const Mpeg4MbCursor& at, Mpeg4Texture texture) {
  BlockPlaces coded;
  const int count =
      ListBlocks(context.frame_current, context.stride, 16 * at.x, 16 * at.y, texture.cbp, texture.field_dct, coded);
  int16_t* const blocks = context.coef_buffer;
  const uint8_t* const scan = (context.alternate_vertical_scan_flag ? kAlternateScan : kZigzag).data();
  const bool valid = context.mpeg_quantisation
                         ? Mpeg4DecodeInterCoefsMpeg(context.bits, blocks, count, scan, at.qp, context.inter_matrix)
                         : Mpeg4DecodeInterCoefsH263(context.bits, blocks, count, scan, at.qp);
  if (valid) context.kernels->Mpeg4IdctAdd(blocks, coded.data(), count);
  return valid;
}

}  // namespace tessel
