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

}  // namespace

Mpeg2Kernels Mpeg2KernelsFor(uint32_t features) {
  Mpeg2Kernels kernels;
  Kernel Mpeg2IdctAdd_C{kernels.Mpeg2IdctAdd, MpegIdct<true, kPlainLoops>};
  Kernel Mpeg2IdctPut_C{kernels.Mpeg2IdctPut, MpegIdct<false, kPlainLoops, kGrey>};
  Kernel Mpeg2ChromaMcPut_C{kernels.Mpeg2ChromaMcPut, Mc<8, Store::Put, kPlainLoops>};
  Kernel Mpeg2LumaMcPut_C{kernels.Mpeg2LumaMcPut, Mc<16, Store::Put, kPlainLoops>};
  Kernel Mpeg2LumaMcAvg_C{kernels.Mpeg2LumaMcAvg, Mc<16, Store::Avg, kPlainLoops>};
  Kernel Mpeg2ChromaMcAvg_C{kernels.Mpeg2ChromaMcAvg, Mc<8, Store::Avg, kPlainLoops>};
  if (features & kCpuMmx) {
    Kernel Mpeg2IdctAdd_MMX{kernels.Mpeg2IdctAdd, MpegIdct<true, kHalfRegister>};
    Kernel Mpeg2IdctPut_MMX{kernels.Mpeg2IdctPut, MpegIdct<false, kHalfRegister, kGrey>};
    Kernel Mpeg2ChromaMcPut_MMX{kernels.Mpeg2ChromaMcPut, Mc<8, Store::Put, kHalfRegister>};
    Kernel Mpeg2LumaMcPut_MMX{kernels.Mpeg2LumaMcPut, Mc<16, Store::Put, kHalfRegister>};
    Kernel Mpeg2LumaMcAvg_MMX{kernels.Mpeg2LumaMcAvg, Mc<16, Store::Avg, kHalfRegister>};
    Kernel Mpeg2ChromaMcAvg_MMX{kernels.Mpeg2ChromaMcAvg, Mc<8, Store::Avg, kHalfRegister>};
  }
  if (features & kCpuSse) {
    Kernel Mpeg2LumaMcAvg_SSE{kernels.Mpeg2LumaMcAvg, Mc<16, Store::Avg, kHalfRegister>};
    Kernel Mpeg2ChromaMcAvg_SSE{kernels.Mpeg2ChromaMcAvg, Mc<8, Store::Avg, kHalfRegister>};
  }
  if (features & kCpuSse2) {
    Kernel Mpeg2IdctAdd_SSE2{kernels.Mpeg2IdctAdd, MpegIdct<true, kWholeRegister>};
    Kernel Mpeg2IdctPut_SSE2{kernels.Mpeg2IdctPut, MpegIdct<false, kWholeRegister, kGrey>};
    Kernel Mpeg2ChromaMcPut_SSE2{kernels.Mpeg2ChromaMcPut, Mc<8, Store::Put, kWholeRegister>};
    Kernel Mpeg2LumaMcPut_SSE2{kernels.Mpeg2LumaMcPut, Mc<16, Store::Put, kWholeRegister>};
    Kernel Mpeg2LumaMcAvg_SSE2{kernels.Mpeg2LumaMcAvg, Mc<16, Store::Avg, kWholeRegister>};
    Kernel Mpeg2ChromaMcAvg_SSE2{kernels.Mpeg2ChromaMcAvg, Mc<8, Store::Avg, kWholeRegister>};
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
