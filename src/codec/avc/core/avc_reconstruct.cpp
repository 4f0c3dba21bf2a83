// One parsed macroblock into samples: prediction, residual, deblocking.
#include <cstring>

#include "codec/avc/core/avc_inter.h"
#include "codec/avc/core/avc_slice_data.h"

namespace tessel {
namespace {

// Which neighbours a 4x4 block may use, four bits (AvcAvail) a block, by the macroblock's neighbours and the block's
// row. It follows the decoding order of the standard, so blocks can be visited row by row.
struct IntraAvail {
  uint16_t rows[16][4];
};
constexpr IntraAvail kIntraAvail = [] {
  IntraAvail table = {};
  for (uint32_t mb = 0; mb < 16; ++mb) {
    for (int row = 0; row < 4; ++row) {
      for (int column = 0; column < 4; ++column) {
        const bool left = column > 0 || (mb & AVC_LEFT);
        const bool top = row > 0 || (mb & AVC_TOP);
        const bool top_left = row > 0 ? left : column > 0 ? top : (mb & AVC_TOP_LEFT) != 0;
        const bool top_right =
            row == 0 ? (column < 3 ? top : (mb & AVC_TOP_RIGHT) != 0) : column < 3 && !(column == 1 && (row & 1));
        const uint32_t avail = (left ? AVC_LEFT : 0u) | (top ? AVC_TOP : 0u) | (top_right ? AVC_TOP_RIGHT : 0u) |
                               (top_left ? AVC_TOP_LEFT : 0u);
        table.rows[mb][row] |= static_cast<uint16_t>(avail << 4 * column);
      }
    }
  }
  return table;
}();
static_assert(kIntraAvail.rows[15][1] == 0xBFBF && kIntraAvail.rows[0][0] == 0x1110 &&
              kIntraAvail.rows[0][2] == 0xBFF6);

void AddChromaResidual(AvcDecContext& c, uint8_t* chroma, bool intra) {
  const AvcDspTable& dsp = c.kernels->dsp;
  const int qp[2] = {c.chroma_qp[0][c.qp], c.chroma_qp[1][c.qp]};
  if (c.scaling_on) {
    const int list = intra ? 1 : 4;
    const int32_t* const scale[2] = {c.level_scale.scale4x4[list][qp[0] % 6],
                                     c.level_scale.scale4x4[list + 1][qp[1] % 6]};
    dsp.AvcChromaResidualAddScaled(chroma, c.row_step, c.coef + 256, scale, qp);
  } else {
    const int16_t* const flat[2] = {AvcFlatDequant4x4[qp[0]], AvcFlatDequant4x4[qp[1]]};
    dsp.AvcChromaResidualAdd(chroma, c.row_step, c.coef + 256, flat);
  }
}

// One 8x8 block of the 8x8 transform.
void Add8x8(AvcDecContext& c, uint8_t* luma, int i8, bool intra) {
  const AvcDspTable& dsp = c.kernels->dsp;
  if (c.scaling_on) {
    dsp.AvcIdct8x8AddScaled(luma, c.row_step, c.coef + 64 * i8, c.level_scale.scale8x8[intra ? 0 : 1][c.qp % 6], c.qp);
  } else {
    dsp.AvcIdct8x8Add(luma, c.row_step, c.coef + 64 * i8, AvcFlatDequant8x8[c.qp]);
  }
}

void Intra4x4(AvcDecContext& c, uint8_t* luma, const uint8_t* top_row, uint32_t neighbours) {
  const AvcDspTable& dsp = c.kernels->dsp;
  const ptrdiff_t step = c.row_step;
  const int32_t* const scale = c.level_scale.scale4x4[0][c.qp % 6];
  for (int row = 0; row < 4; ++row) {
    for (int column = 0; column < 4; ++column) {
      uint8_t* const dst = luma + 4 * row * step + 4 * column;
      const int entry = kAvcCacheOrigin + kAvcCacheStep * row + column;
      const uint8_t* const top = row == 0 ? top_row + 4 * column : dst - step;
      const uint8_t* const left = column == 0 ? c.left_edge + 4 * row : dst - 1;
      const uint8_t corner = row == 0 || column > 0 ? top[-1] : left[-1];
      const uint32_t avail = kIntraAvail.rows[neighbours][row] >> 4 * column & 15;
      kAvcIntraPred.intra4x4[c.cache.ipred[entry]](dst, step, top, left, column == 0 ? 1 : step, corner, avail);
      if (!(c.mb->cbp >> (2 * (row >> 1) + (column >> 1)) & 1) || c.cache.nnz[entry] == 0) continue;
      int16_t* const coef = c.coef + 16 * (4 * row + column);
      if (c.scaling_on) {
        dsp.AvcIdct4x4AddScaled(dst, step, coef, scale, c.qp);
      } else {
        dsp.AvcIdct4x4Add(dst, step, coef, AvcFlatDequant4x4[c.qp]);
      }
    }
  }
}

void Intra8x8(AvcDecContext& c, uint8_t* luma, const uint8_t* top_row, uint32_t neighbours) {
  const ptrdiff_t step = c.row_step;
  for (int i8 = 0; i8 < 4; ++i8) {
    const int x = 8 * (i8 & 1);
    const int y = 8 * (i8 >> 1);
    uint8_t* const dst = luma + y * step + x;
    const uint8_t* const top = y == 0 ? top_row + x : dst - step;
    const uint8_t* const left = x == 0 ? c.left_edge + y : dst - 1;
    const uint8_t corner = y == 0 || x > 0 ? top[-1] : left[-1];
    const uint32_t row = kIntraAvail.rows[neighbours][y / 4] >> x;  // 4 bits for each 4 samples
    const uint32_t avail = (row & (AVC_LEFT | AVC_TOP | AVC_TOP_LEFT)) | (row >> 4 & AVC_TOP_RIGHT);
    const int mode = c.cache.ipred[kAvcCacheIndex[4 * i8]];
    kAvcIntraPred.intra8x8[mode](dst, step, top, left, x == 0 ? 1 : step, corner, avail);
    if (c.mb->cbp >> i8 & 1) Add8x8(c, dst, i8, true);
  }
}

void ReconstructIntra(AvcDecContext& c, uint8_t* luma, uint8_t* chroma) {
  const AvcDspTable& dsp = c.kernels->dsp;
  const AvcMbRecord& mb = *c.mb;
  const uint32_t neighbours = c.intra_avail;
  const uint8_t* const top_luma = c.edge_luma[~c.mb_y & 1] + 16 * c.mb_x;
  if (mb.mb_type & kMbIntra16x16) {
    kAvcIntraPred.intra16x16[c.i16x16_mode](luma, c.row_step, top_luma, c.left_edge, neighbours);
    if (c.scaling_on) {
      dsp.AvcIntra16x16ResidualAddScaled(luma, c.row_step, c.coef, c.luma_dc, mb.cbp,
                                         c.level_scale.scale4x4[0][c.qp % 6], c.qp);
    } else {
      dsp.AvcIntra16x16ResidualAdd(luma, c.row_step, c.coef, c.luma_dc, mb.cbp, AvcFlatDequant4x4[c.qp]);
    }
  } else if (mb.mb_type & kMbTransform8x8) {
    Intra8x8(c, luma, top_luma, neighbours);
  } else {
    Intra4x4(c, luma, top_luma, neighbours);
  }
  const int chroma_mode = (mb.mb_type & kMbChromaMode) >> kMbChromaModeShift;
  kAvcIntraPred.chroma[chroma_mode](chroma, c.row_step, c.edge_chroma[~c.mb_y & 1] + 16 * c.mb_x, c.left_edge + 16,
                                    neighbours);
  if (mb.cbp & kCbpChroma) AddChromaResidual(c, chroma, true);
}

void ReconstructInter(AvcDecContext& c, uint8_t* luma, uint8_t* chroma) {
  const AvcDspTable& dsp = c.kernels->dsp;
  const AvcMbRecord& mb = *c.mb;
  AVCDEC_PredictInter(c);
  if (mb.cbp & kCbpLuma) {
    const int32_t* const scale = c.level_scale.scale4x4[3][c.qp % 6];
    for (int i8 = 0; i8 < 4; ++i8) {
      if (!(mb.cbp >> i8 & 1)) continue;
      uint8_t* const dst = luma + 8 * (i8 >> 1) * c.row_step + 8 * (i8 & 1);
      int16_t* const coef = c.coef + 16 * (8 * (i8 >> 1) + 2 * (i8 & 1));
      if (mb.mb_type & kMbTransform8x8) {
        Add8x8(c, dst, i8, false);
      } else if (c.scaling_on) {
        dsp.AvcIdct4x4AddQuadScaled(dst, c.row_step, coef, scale, c.qp);
      } else {
        dsp.AvcIdct4x4AddQuad(dst, c.row_step, coef, AvcFlatDequant4x4[c.qp]);
      }
    }
  }
  if (mb.cbp & kCbpChroma) AddChromaResidual(c, chroma, false);
}

void CopyPcm(AvcDecContext& c, uint8_t* luma, uint8_t* chroma) {
  for (int y = 0; y < 16; ++y) std::memcpy(luma + y * c.row_step, c.pcm + 16 * y, 16);
  for (int y = 0; y < 8; ++y) {
    for (int x = 0; x < 8; ++x) {
      chroma[y * c.row_step + 2 * x] = c.pcm[256 + 8 * y + x];
      chroma[y * c.row_step + 2 * x + 1] = c.pcm[320 + 8 * y + x];
    }
  }
}

void Deblock(AvcDecContext& c, uint8_t* luma, uint8_t* chroma) {
  const AvcDspTable& dsp = c.kernels->dsp;
  const bool within_slice = c.slice.disable_deblocking_filter_idc == 2;
  AvcDeblockInput in;
  in.mb = &c.mb->edge;
  if (c.mb_x > 0 && !(within_slice && !(c.avail & AVC_LEFT))) in.left = &c.mb[-1].edge;
  if (c.mb_y > 0 && !(within_slice && !(c.avail & AVC_TOP))) in.top = &c.mb_above->edge;
  in.list_count = c.picture_lists;
  in.field_picture = c.slice.field_picture;
  in.filter_offset_a = c.slice.filter_offset_a;
  in.filter_offset_b = c.slice.filter_offset_b;
  in.chroma_qp_offset[0] = c.pps->chroma_qp_index_offset;
  in.chroma_qp_offset[1] = c.pps->second_chroma_qp_index_offset;
  AvcMbBoundaryStrengths strengths;
  dsp.AvcBoundaryStrength(in, strengths);
  dsp.AvcDeblockMb(in, strengths, luma, chroma, c.row_step);
}

}  // namespace

void AVCDEC_ReconstructMb(AvcDecContext& c) {
  AvcMbRecord& mb = *c.mb;
  uint8_t* const luma = c.luma + c.luma_offset;
  uint8_t* const chroma = c.chroma + c.chroma_offset;
  mb.edge.intra = (mb.mb_type & kMbIntra) != 0;
  mb.edge.transform8x8 = (mb.mb_type & kMbTransform8x8) != 0;
  mb.edge.qp = c.qp;
  if (!mb.edge.intra) {
    ReconstructInter(c, luma, chroma);
  } else if (mb.mb_type & kMbPcm) {
    mb.edge.qp = 0;
    CopyPcm(c, luma, chroma);
  } else {
    ReconstructIntra(c, luma, chroma);
  }
  c.kernels->dsp.AvcSaveIntraEdges(luma, chroma, c.row_step, c.edge_luma[c.mb_y & 1] + 16 * c.mb_x,
                                   c.edge_chroma[c.mb_y & 1] + 16 * c.mb_x, c.left_edge);
  if (c.slice.deblock_on) Deblock(c, luma, chroma);
}

}  // namespace tessel
