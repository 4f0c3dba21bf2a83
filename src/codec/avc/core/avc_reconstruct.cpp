#include "codec/avc/core/avc_reconstruct.h"

#include <array>
#include <bit>
#include <cstring>

#include "codec/avc/core/avc_inter.h"

namespace tessel {
namespace {

// The indices of the first scaling lists for intra and for inter macroblocks.
constexpr int kIntraLists4x4 = 0, kInterLists4x4 = 3;
constexpr int kIntraList8x8 = 0, kInterList8x8 = 1;

// Which neighbours (AvcAvail) a 4x4 block may use, indexed by those that the macroblock may use and by block. The table
// follows the standard's decoding order, but is also right if the blocks are processed row by row.
constexpr auto AvcIntraAvailTable = [] {
  std::array<std::array<uint8_t, 16>, 16> table = {};
  for (uint32_t mb = 0; mb < 16; ++mb) {
    for (int block = 0; block < 16; ++block) {
      const int x = block % 4, y = block / 4;
      const bool left = x > 0 || (mb & AVC_LEFT);
      const bool top = y > 0 || (mb & AVC_TOP);
      const bool top_left = y > 0 ? left : x > 0 ? top : (mb & AVC_TOP_LEFT) != 0;
      const bool top_right = y == 0 ? (x < 3 ? top : (mb & AVC_TOP_RIGHT) != 0) : x < 3 && !(x == 1 && y % 2 == 1);
      table[mb][block] =
          static_cast<uint8_t>(left * AVC_LEFT | top * AVC_TOP | top_right * AVC_TOP_RIGHT | top_left * AVC_TOP_LEFT);
    }
  }
  return table;
}();

void AddChromaResidual(AvcDecContext& c, uint8_t* chroma, int lists) {
  const AvcDspTable& dsp = c.kernels->dsp;
  const int8_t* const offset = c.slice.active_pps->chroma_qp_index_offset;
  const int qp[2] = {AvcChromaQpTable[c.qp + offset[0]], AvcChromaQpTable[c.qp + offset[1]]};
  int16_t* const levels = c.coef + AvcChromaLevels(0);
  if (c.scaling_on) {
    const int32_t* const scale[2] = {c.level_scale.scale4x4[lists + 1][qp[0] % kAvcQpPeriod],
                                     c.level_scale.scale4x4[lists + 2][qp[1] % kAvcQpPeriod]};
    dsp.AvcChromaResidualAddScaled(chroma, c.row_step, levels, scale, qp);
  } else {
    const int16_t* const flat[2] = {AvcFlatDequant4x4[qp[0]], AvcFlatDequant4x4[qp[1]]};
    dsp.AvcChromaResidualAdd(chroma, c.row_step, levels, flat);
  }
}

void Add8x8(AvcDecContext& c, uint8_t* dst, int block8x8, int list) {
  const AvcDspTable& dsp = c.kernels->dsp;
  int16_t* const levels = c.coef + AvcLuma8x8Levels(block8x8);
  if (c.scaling_on) {
    dsp.AvcIdct8x8AddScaled(dst, c.row_step, levels, c.level_scale.scale8x8[list][c.qp % kAvcQpPeriod], c.qp);
  } else {
    dsp.AvcIdct8x8Add(dst, c.row_step, levels, AvcFlatDequant8x8[c.qp]);
  }
}

// Adds the residual of one 4x4 block, or of the four blocks of an 8x8 area, depending on the kernels that are passed
// in.
void Add4x4(AvcDecContext& c, uint8_t* dst, int x, int y, int list, AvcResidualFn flat, AvcResidualScaledFn scaled) {
  int16_t* const levels = c.coef + AvcLumaLevels(x, y);
  if (c.scaling_on) {
    scaled(dst, c.row_step, levels, c.level_scale.scale4x4[list][c.qp % kAvcQpPeriod], c.qp);
  } else {
    flat(dst, c.row_step, levels, AvcFlatDequant4x4[c.qp]);
  }
}

void Intra4x4(AvcDecContext& c, uint8_t* luma, const uint8_t* above) {
  const AvcDspTable& dsp = c.kernels->dsp;
  const AvcMbRecord& mb = *c.mb;
  const ptrdiff_t step = c.row_step;
  for (int block = 0; block < 16; ++block) {
    const int x = block % 4, y = block / 4;
    uint8_t* const dst = luma + 4 * (y * step + x);
    const uint8_t* const top = y == 0 ? above + 4 * x : dst - step;
    c.kernels->intra.intra4x4[mb.ipred[block]](dst, step, top, AvcIntraAvailTable[c.intra_avail][block]);
    if (mb.edge.coded >> block & 1) Add4x4(c, dst, x, y, kIntraLists4x4, dsp.AvcIdct4x4Add, dsp.AvcIdct4x4AddScaled);
  }
}

void Intra8x8(AvcDecContext& c, uint8_t* luma, const uint8_t* above) {
  const AvcMbRecord& mb = *c.mb;
  const ptrdiff_t step = c.row_step;
  for (int i = 0; i < 4; ++i) {
    const int x = 2 * (i & 1), y = i & 2, block = 4 * y + x;
    uint8_t* const dst = luma + 4 * (y * step + x);
    const uint8_t* const top = y == 0 ? above + 4 * x : dst - step;
    const uint8_t* const upper_blocks = &AvcIntraAvailTable[c.intra_avail][block];
    const uint32_t avail = (upper_blocks[0] & ~AVC_TOP_RIGHT) | (upper_blocks[1] & AVC_TOP_RIGHT);
    c.kernels->intra.intra8x8[mb.ipred[block]](dst, step, top, avail);
    if (mb.cbp >> i & 1) Add8x8(c, dst, i, kIntraList8x8);
  }
}

void Intra16x16(AvcDecContext& c, uint8_t* luma, const uint8_t* above) {
  const AvcDspTable& dsp = c.kernels->dsp;
  c.kernels->intra.intra16x16[c.i16x16_mode](luma, c.row_step, above, c.intra_avail);
  if (c.scaling_on) {
    dsp.AvcIntra16x16ResidualAddScaled(luma, c.row_step, c.coef, c.luma_dc, c.mb->cbp,
                                       c.level_scale.scale4x4[kIntraLists4x4][c.qp % kAvcQpPeriod], c.qp);
  } else {
    dsp.AvcIntra16x16ResidualAdd(luma, c.row_step, c.coef, c.luma_dc, c.mb->cbp, AvcFlatDequant4x4[c.qp]);
  }
}

void ReconstructIntra(AvcDecContext& c, uint8_t* luma, uint8_t* chroma) {
  const AvcMbRecord& mb = *c.mb;
  const uint8_t* const above = c.edge_row_luma_above + 16 * c.mb_x;
  if (mb.mb_type & kMbIntra16x16) {
    Intra16x16(c, luma, above);
  } else if (mb.mb_type & kMbTransform8x8) {
    Intra8x8(c, luma, above);
  } else {
    Intra4x4(c, luma, above);
  }
  const int mode = (mb.mb_type & kMbChromaMode) >> kMbChromaModeShift;
  c.kernels->intra.chroma[mode](chroma, c.row_step, c.edge_row_chroma_above + 16 * c.mb_x, c.intra_avail);
  if (mb.cbp & kCbpChroma) AddChromaResidual(c, chroma, kIntraLists4x4);
}

void ReconstructInter(AvcDecContext& c, uint8_t* luma, uint8_t* chroma) {
  const AvcDspTable& dsp = c.kernels->dsp;
  const AvcMbRecord& mb = *c.mb;
  AVCDEC_PredictInter(c);
  for (uint32_t left = mb.cbp & kCbpLuma; left != 0; left &= left - 1) {
    const int i = std::countr_zero(left);
    const int x = 2 * (i & 1), y = i & 2;
    uint8_t* const dst = luma + 4 * (y * c.row_step + x);
    if (mb.mb_type & kMbTransform8x8) {
      Add8x8(c, dst, i, kInterList8x8);
    } else {
      Add4x4(c, dst, x, y, kInterLists4x4, dsp.AvcIdct4x4AddQuad, dsp.AvcIdct4x4AddQuadScaled);
    }
  }
  if (mb.cbp & kCbpChroma) AddChromaResidual(c, chroma, kInterLists4x4);
}

void CopyPcm(const AvcDecContext& c, uint8_t* luma, uint8_t* chroma) {
  for (int y = 0; y < 16; ++y) std::memcpy(luma + y * c.row_step, c.pcm + 16 * y, 16);
  for (int plane = 0; plane < 2; ++plane) {
    const uint8_t* const samples = c.pcm + AvcChromaLevels(plane);
    for (int i = 0; i < 64; ++i) chroma[i / 8 * c.row_step + i % 8 * 2 + plane] = samples[i];
  }
}

}  // namespace

void AVCDEC_ReconstructMb(AvcDecContext& c) {
  uint8_t* const luma = c.luma + 16 * c.mb_x;
  uint8_t* const chroma = c.chroma + 16 * c.mb_x;
  if (!c.mb->edge.intra) return ReconstructInter(c, luma, chroma);
  if (c.mb->mb_type == kMbPcm) return CopyPcm(c, luma, chroma);
  ReconstructIntra(c, luma, chroma);
}

}  // namespace tessel
