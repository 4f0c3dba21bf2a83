#include "codec/avc/core/avc_inter.h"

#include <algorithm>

namespace tessel {
namespace {

// The partitions of one class and the kernels of their size.
struct Shape {
  int width, height;              // luma samples
  AvcMcFn AvcDspTable::*luma[2];  // put, average
  AvcMcFn AvcDspTable::*chroma[2];
  AvcWeightFn AvcDspTable::*weight_luma;
  AvcWeightFn AvcDspTable::*weight_chroma;
  AvcBiWeightFn AvcDspTable::*bi_weight_luma;
  AvcBiWeightFn AvcDspTable::*bi_weight_chroma;
};

constexpr Shape kShapes[5] = {
    {16,
     16,
     {&AvcDspTable::AvcLumaMc16x16Put, &AvcDspTable::AvcLumaMc16x16Avg},
     {&AvcDspTable::AvcChromaMc8x8Put, &AvcDspTable::AvcChromaMc8x8Avg},
     &AvcDspTable::AvcWeightLuma16x16,
     &AvcDspTable::AvcWeightChroma8x8,
     &AvcDspTable::AvcBiWeightLuma16x16,
     &AvcDspTable::AvcBiWeightChroma8x8},
    {16,
     8,
     {&AvcDspTable::AvcLumaMc16x8Put, &AvcDspTable::AvcLumaMc16x8Avg},
     {&AvcDspTable::AvcChromaMc8x4Put, &AvcDspTable::AvcChromaMc8x4Avg},
     &AvcDspTable::AvcWeightLuma16x8,
     &AvcDspTable::AvcWeightChroma8x4,
     &AvcDspTable::AvcBiWeightLuma16x8,
     &AvcDspTable::AvcBiWeightChroma8x4},
    {8,
     16,
     {&AvcDspTable::AvcLumaMc8x16Put, &AvcDspTable::AvcLumaMc8x16Avg},
     {&AvcDspTable::AvcChromaMc4x8Put, &AvcDspTable::AvcChromaMc4x8Avg},
     &AvcDspTable::AvcWeightLuma8x16,
     &AvcDspTable::AvcWeightChroma4x8,
     &AvcDspTable::AvcBiWeightLuma8x16,
     &AvcDspTable::AvcBiWeightChroma4x8},
    {8,
     8,
     {&AvcDspTable::AvcLumaMc8x8Put, &AvcDspTable::AvcLumaMc8x8Avg},
     {&AvcDspTable::AvcChromaMc4x4Put, &AvcDspTable::AvcChromaMc4x4Avg},
     &AvcDspTable::AvcWeightLuma8x8,
     &AvcDspTable::AvcWeightChroma4x4,
     &AvcDspTable::AvcBiWeightLuma8x8,
     &AvcDspTable::AvcBiWeightChroma4x4},
    {4,
     4,
     {&AvcDspTable::AvcLumaMc4x4Put, &AvcDspTable::AvcLumaMc4x4Avg},
     {&AvcDspTable::AvcChromaMc2x2Put, &AvcDspTable::AvcChromaMc2x2Avg},
     &AvcDspTable::AvcWeightLuma4x4,
     &AvcDspTable::AvcWeightChroma2x2,
     &AvcDspTable::AvcBiWeightLuma4x4,
     &AvcDspTable::AvcBiWeightChroma2x2},
};

// Where a partition lies: offsets from the macroblock's first sample, and in the planes.
struct Place {
  int x, y;
  ptrdiff_t luma, chroma;
};

// One reference of a partition, ready for the kernels.
struct Source {
  const uint8_t* luma;
  const uint8_t* chroma;
  AvcMv mv;
  AvcMv chroma_mv;
};

// Looks the reference up and waits for its rows. A vector that leads far outside is shortened: it reads the same border
// samples from within the planes.
Source FindSource(const AvcDecContext& c, const Shape& shape, const Place& place, int list, int ref, AvcMv mv) {
  const AvcRefEntry& entry = c.slice.refs[list][ref];
  const int x = 16 * c.mb_x + place.x;
  const int y = 16 * c.mb_y + place.y;
  const int height = 16 * c.mb_height;
  Source source;
  source.mv.x =
      static_cast<int16_t>(std::clamp<int>(mv.x, -4 * (x + 29), 4 * (16 * c.mb_width + 29 - x - shape.width)));
  source.mv.y = static_cast<int16_t>(std::clamp<int>(mv.y, -4 * (y + 17), 4 * (height + 17 - y - shape.height)));
  if (entry.progress != nullptr) {
    // The last row that the six-tap filter reads.
    const int last = std::clamp(y + shape.height + 2 + (source.mv.y >> 2), 0, height - 1);
    entry.progress->Await(static_cast<uint32_t>(last / 16 + 1));
  }
  source.luma = entry.luma + place.luma;
  source.chroma = entry.chroma + place.chroma;
  source.chroma_mv = source.mv;
  if (c.slice.field_picture) {
    // The chroma rows of fields of different parity lie a quarter sample apart (Table 8-9).
    const int parity = c.slice.bottom_field ? 2 : 1;
    source.chroma_mv.y = static_cast<int16_t>(source.mv.y + 2 * (parity - entry.structure));
  }
  return source;
}

void Weighted(AvcDecContext& c, const Shape& shape, const Place& place, const Source source[2], const int8_t ref[2]) {
  const AvcDspTable& dsp = c.kernels->dsp;
  const AvcWeights& weights = c.slice.weights;
  alignas(16) uint8_t luma[2][16 * 16];
  alignas(16) uint8_t chroma[2][8 * 16];
  for (int list = 0; list < 2; ++list) {
    if (ref[list] < 0) continue;
    const Source& from = source[list];
    (dsp.*shape.luma[0])(from.luma, luma[list], c.row_step, kAvcPredictionStep, from.mv);
    (dsp.*shape.chroma[0])(from.chroma, chroma[list], c.row_step, kAvcPredictionStep, from.chroma_mv);
  }
  uint8_t* const to_luma = c.luma + place.luma;
  uint8_t* const to_chroma = c.chroma + place.chroma;
  if (ref[0] >= 0 && ref[1] >= 0) {
    AvcBiWeight y, uv;
    if (c.slice.implicit_weights) {
      const int w1 = c.slice.implicit_w1[ref[0]][ref[1]];
      y = {{{64 - w1, 64 - w1}, {w1, w1}}, {0, 0}, 5};
      uv = y;
    } else {
      const auto& w0 = weights.weight[0][ref[0]];
      const auto& w1 = weights.weight[1][ref[1]];
      const auto& o0 = weights.offset[0][ref[0]];
      const auto& o1 = weights.offset[1][ref[1]];
      y = {{{w0[0], w0[0]}, {w1[0], w1[0]}}, {(o0[0] + o1[0] + 1) >> 1, 0}, weights.luma_log2_weight_denom};
      uv = {{{w0[1], w0[2]}, {w1[1], w1[2]}},
            {(o0[1] + o1[1] + 1) >> 1, (o0[2] + o1[2] + 1) >> 1},
            weights.chroma_log2_weight_denom};
    }
    (dsp.*shape.bi_weight_luma)(to_luma, c.row_step, luma[0], luma[1], y);
    (dsp.*shape.bi_weight_chroma)(to_chroma, c.row_step, chroma[0], chroma[1], uv);
    return;
  }
  const int list = ref[0] >= 0 ? 0 : 1;
  const auto& w = weights.weight[list][ref[list]];
  const auto& o = weights.offset[list][ref[list]];
  (dsp.*shape.weight_luma)(to_luma, c.row_step, luma[list], {{w[0], 0}, {o[0], 0}, weights.luma_log2_weight_denom});
  (dsp.*shape.weight_chroma)(to_chroma, c.row_step, chroma[list],
                             {{w[1], w[2]}, {o[1], o[2]}, weights.chroma_log2_weight_denom});
}

// Whether the weights of these references change anything.
bool NeedsWeights(const AvcSlice& slice, const int8_t ref[2]) {
  if (slice.implicit_weights) return ref[0] >= 0 && ref[1] >= 0 && slice.implicit_w1[ref[0]][ref[1]] != 32;
  if (!slice.explicit_weights) return false;
  return (ref[0] >= 0 && slice.weights.present[0] >> ref[0] & 1) ||
         (ref[1] >= 0 && slice.weights.present[1] >> ref[1] & 1);
}

void PredictPartition(AvcDecContext& c, const Shape& shape, int x, int y) {
  const AvcDspTable& dsp = c.kernels->dsp;
  const AvcMbRecord& mb = *c.mb;
  const Place place = {x, y, c.luma_offset + y * c.row_step + x, c.chroma_offset + (y >> 1) * c.row_step + x};
  const int block = y + (x >> 2);  // 4 * (y / 4) + x / 4
  const int quadrant = 2 * (y >> 3) + (x >> 3);
  const int8_t ref[2] = {mb.ref[0][quadrant], c.slice.list_count == 2 ? mb.ref[1][quadrant] : int8_t{-1}};
  Source source[2];
  for (int list = 0; list < 2; ++list) {
    if (ref[list] >= 0) source[list] = FindSource(c, shape, place, list, ref[list], mb.edge.mv[list][block]);
  }
  if (NeedsWeights(c.slice, ref)) {
    Weighted(c, shape, place, source, ref);
    return;
  }
  int average = 0;
  for (int list = 0; list < 2; ++list) {
    if (ref[list] < 0) continue;
    const Source& from = source[list];
    (dsp.*shape.luma[average])(from.luma, c.luma + place.luma, c.row_step, c.row_step, from.mv);
    (dsp.*shape.chroma[average])(from.chroma, c.chroma + place.chroma, c.row_step, c.row_step, from.chroma_mv);
    average = 1;
  }
}

}  // namespace

void AVCDEC_PredictInter(AvcDecContext& c) {
  const Shape& shape = kShapes[c.mb->edge.partitions];
  for (int y = 0; y < 16; y += shape.height) {
    for (int x = 0; x < 16; x += shape.width) PredictPartition(c, shape, x, y);
  }
}

}  // namespace tessel
