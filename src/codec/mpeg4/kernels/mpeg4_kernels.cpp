#include "codec/mpeg4/kernels/mpeg4_kernels.h"

#include <algorithm>

#include "codec/common/cpu_features.h"
#include "codec/common/half_sample.h"
#include "codec/common/mpeg_idct.h"
#include "codec/mpeg4/kernels/post_filters.h"
#include "codec/mpeg4/kernels/quarter_sample.h"

namespace tessel {
namespace {

using namespace lanes;
using enum Store;

int16_t Saturated(int coefficient) { return static_cast<int16_t>(std::clamp(coefficient, -2048, 2047)); }

// Dequantises six intra blocks. dequantise(block) is only needed for the AC levels; its result for the DC is replaced.
template <typename Dequantise>
LANES_INLINE void DequantBlocks(int16_t* blocks, Mpeg4DcScalers scalers, Dequantise dequantise) {
  for (int index = 0; index < 6; ++index, blocks += 64) {
    const int16_t dc = Saturated(blocks[0] * (index < 4 ? scalers.luma : scalers.chroma));
    dequantise(blocks);
    blocks[0] = dc;
  }
}

template <int Lanes>
void DequantIntraH263(int16_t* blocks, int qp, Mpeg4DcScalers scalers, const uint8_t*) {
  const int odd = (qp - 1) | 1;
  const I16x8 limit = Splat(1024 / qp + 1);  // enough to saturate; larger levels would overflow
  DequantBlocks(blocks, scalers, [&](int16_t* block) {
    if constexpr (Lanes == kPlainLoops) {
      for (int i = 0; i < 64; ++i) block[i] = Saturated(block[i] * 2 * qp + ((block[i] > 0) - (block[i] < 0)) * odd);
    } else {
      for (int i = 0; i < 64; i += 8) {
        const I16x8 levels = Min(Max(LoadAs<I16x8>(block + i), -limit), limit);
        const I16x8 values = levels * Splat(2 * qp) + ((levels < 0) - (levels > 0)) * Splat(odd);
        StoreBytes(block + i, (U8x16)Min(Max(values, Splat(-2048)), Splat(2047)));
      }
    }
  });
}

// Dequantises six intra blocks with a matrix. Mismatch control is not applied, although the standard requires it.
void DequantIntraMpeg(int16_t* blocks, int qp, Mpeg4DcScalers scalers, const uint8_t* matrix) {
  int16_t steps[64];
  for (int i = 0; i < 64; ++i) steps[i] = static_cast<int16_t>(matrix[i] * qp);
  DequantBlocks(blocks, scalers, [&](int16_t* block) {
    for (int i = 0; i < 64; ++i) block[i] = Saturated(block[i] * steps[i] / 8);
  });
}

template <int W, int H, Store S, int Lanes>
void HalfpelMc(uint8_t* dst, const uint8_t* ref, int dx, int dy, ptrdiff_t pitch, bool rounding) {
  PredictHalfSample<W, S, Lanes>(ref + (dy >> 1) * pitch + (dx >> 1), dst, pitch, H, dx & 1, dy & 1, rounding);
}

template <Store S, int Lanes>
void Move8x8(uint8_t* dst, const uint8_t* src, ptrdiff_t pitch) {
  PredictHalfSample<8, S, Lanes>(src, dst, pitch, 8, false, false);
}

// Fills most of the slots, with kernels of either the portable or the SSE2 set.
template <int Lanes>
void InstallWholeSet(Mpeg4KernelTable& table) {
  table.Mpeg4IdctPut = MpegIdct<false, Lanes>;
  table.Mpeg4IdctAdd = MpegIdct<true, Lanes>;
  table.Mpeg4DequantIntraH263 = DequantIntraH263<Lanes>;
  table.Mpeg4Average8x8 = Move8x8<Avg, Lanes>;
  table.Mpeg4HalfpelMc8x8Put = HalfpelMc<8, 8, Put, Lanes>;
  table.Mpeg4HalfpelMc8x8Avg = HalfpelMc<8, 8, Avg, Lanes>;
  table.Mpeg4HalfpelMc16x16Put = HalfpelMc<16, 16, Put, Lanes>;
  table.Mpeg4HalfpelMc16x16Avg = HalfpelMc<16, 16, Avg, Lanes>;
  table.Mpeg4FieldMc8x4Put = HalfpelMc<8, 4, Put, Lanes>;
  table.Mpeg4FieldMc8x4Avg = HalfpelMc<8, 4, Avg, Lanes>;
  table.Mpeg4DeblockHorizontalEdge = DeblockHorizontalEdge<Lanes>;
  table.Mpeg4DeblockVerticalEdge = DeblockVerticalEdge<Lanes>;
  table.Mpeg4DeinterlaceFrame = DeinterlaceFrame<Lanes>;
}

}  // namespace

Mpeg4KernelTable Mpeg4KernelsFor(uint32_t features) {
  Mpeg4KernelTable table{};
  InstallWholeSet<kPlainLoops>(table);
  table.Mpeg4DequantIntraMpeg = DequantIntraMpeg;
  table.Mpeg4Copy8x8 = Move8x8<Put, kPlainLoops>;
  Kernel Mpeg4QpelPut_C{table.Mpeg4QpelPut, &kQpelPasses<Put, kPlainLoops>};
  Kernel Mpeg4QpelAvg_C{table.Mpeg4QpelAvg, &kQpelPasses<Avg, kPlainLoops>};
  if (features & kCpuMmx) {
    table.Mpeg4Copy8x8 = Move8x8<Put, kHalfRegister>;
    Kernel Mpeg4QpelPut_MMX{table.Mpeg4QpelPut, &kQpelPasses<Put, kHalfRegister>};
    Kernel Mpeg4QpelAvg_MMX{table.Mpeg4QpelAvg, &kQpelPasses<Avg, kHalfRegister>};
  }
  if (features & kCpuSse) {
    table.Mpeg4HalfpelMc8x8Avg = HalfpelMc<8, 8, Avg, kHalfRegister>;
    table.Mpeg4HalfpelMc16x16Avg = HalfpelMc<16, 16, Avg, kHalfRegister>;
  }
  if (features & kCpuSse2) {
    InstallWholeSet<kWholeRegister>(table);
    Kernel Mpeg4QpelPut_SSE2{table.Mpeg4QpelPut, &kQpelPasses<Put, kWholeRegister>};
    Kernel Mpeg4QpelAvg_SSE2{table.Mpeg4QpelAvg, &kQpelPasses<Avg, kWholeRegister>};
  }
  return table;
}

const Mpeg4KernelTable& MPEG4DEC_InitCpuKernels() {
  static const Mpeg4KernelTable table = Mpeg4KernelsFor(CpuFeatures());
  return table;
}

}  // namespace tessel
