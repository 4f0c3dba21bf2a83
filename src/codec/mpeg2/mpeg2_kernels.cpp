#include "codec/mpeg2/mpeg2_kernels.h"

#include <mutex>

#include "codec/common/cpu_features.h"
#include "codec/common/half_sample.h"
#include "codec/common/mpeg_idct.h"

namespace tessel {
namespace {

using namespace lanes;

constexpr int kGrey = 128;

template <int W, Store S, int Lanes>
void Mc(const uint8_t* source, uint8_t* destination, int stride, int rows, int half_x, int half_y) {
  PredictHalfSample<W, S, Lanes>(source, destination, stride, rows, half_x != 0, half_y != 0);
}

constexpr auto Mpeg2IdctAdd_C = &MpegIdct<true, kPlainLoops>;
constexpr auto Mpeg2IdctPut_C = &MpegIdct<false, kPlainLoops, kGrey>;
constexpr auto Mpeg2ChromaMcPut_C = &Mc<8, Store::Put, kPlainLoops>;
constexpr auto Mpeg2LumaMcPut_C = &Mc<16, Store::Put, kPlainLoops>;
constexpr auto Mpeg2LumaMcAvg_C = &Mc<16, Store::Avg, kPlainLoops>;
constexpr auto Mpeg2ChromaMcAvg_C = &Mc<8, Store::Avg, kPlainLoops>;

constexpr auto Mpeg2IdctAdd_MMX = &MpegIdct<true, kHalfRegister>;
constexpr auto Mpeg2IdctPut_MMX = &MpegIdct<false, kHalfRegister, kGrey>;
constexpr auto Mpeg2ChromaMcPut_MMX = &Mc<8, Store::Put, kHalfRegister>;
constexpr auto Mpeg2LumaMcPut_MMX = &Mc<16, Store::Put, kHalfRegister>;
constexpr auto Mpeg2LumaMcAvg_MMX = &Mc<16, Store::Avg, kHalfRegister>;
constexpr auto Mpeg2ChromaMcAvg_MMX = &Mc<8, Store::Avg, kHalfRegister>;

constexpr auto Mpeg2LumaMcAvg_SSE = &Mc<16, Store::Avg, kHalfRegister>;
constexpr auto Mpeg2ChromaMcAvg_SSE = &Mc<8, Store::Avg, kHalfRegister>;

constexpr auto Mpeg2IdctAdd_SSE2 = &MpegIdct<true, kWholeRegister>;
constexpr auto Mpeg2IdctPut_SSE2 = &MpegIdct<false, kWholeRegister, kGrey>;
constexpr auto Mpeg2ChromaMcPut_SSE2 = &Mc<8, Store::Put, kWholeRegister>;
constexpr auto Mpeg2LumaMcPut_SSE2 = &Mc<16, Store::Put, kWholeRegister>;
constexpr auto Mpeg2LumaMcAvg_SSE2 = &Mc<16, Store::Avg, kWholeRegister>;
constexpr auto Mpeg2ChromaMcAvg_SSE2 = &Mc<8, Store::Avg, kWholeRegister>;

}  // namespace

Mpeg2Kernels Mpeg2KernelsFor(uint32_t features) {
  Mpeg2Kernels kernels = {Mpeg2IdctAdd_C,   Mpeg2IdctPut_C,   Mpeg2ChromaMcPut_C,
                          Mpeg2LumaMcPut_C, Mpeg2LumaMcAvg_C, Mpeg2ChromaMcAvg_C};
  if (features & kCpuMmx) {
    kernels = {Mpeg2IdctAdd_MMX,   Mpeg2IdctPut_MMX,   Mpeg2ChromaMcPut_MMX,
               Mpeg2LumaMcPut_MMX, Mpeg2LumaMcAvg_MMX, Mpeg2ChromaMcAvg_MMX};
  }
  if (features & kCpuSse) {
    kernels.Mpeg2LumaMcAvg = Mpeg2LumaMcAvg_SSE;
    kernels.Mpeg2ChromaMcAvg = Mpeg2ChromaMcAvg_SSE;
  }
  if (features & kCpuSse2) {
    kernels = {Mpeg2IdctAdd_SSE2,   Mpeg2IdctPut_SSE2,   Mpeg2ChromaMcPut_SSE2,
               Mpeg2LumaMcPut_SSE2, Mpeg2LumaMcAvg_SSE2, Mpeg2ChromaMcAvg_SSE2};
  }
  return kernels;
}

Mpeg2Kernels Mpeg2KernelTable;

uint32_t MPEG2DEC_GetCpuFeatures() { return CpuFeatures() & (kCpuMmx | kCpuSse | kCpuSse2); }

uint32_t MPEG2DEC_InitCpuKernels() {
  static std::once_flag filled;
  const uint32_t features = MPEG2DEC_GetCpuFeatures();
  std::call_once(filled, [features] { Mpeg2KernelTable = Mpeg2KernelsFor(features); });
  return features;
}

}  // namespace tessel
