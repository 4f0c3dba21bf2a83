#include "codec/svac/kernels/svac_kernels.h"

#include "codec/common/cpu_features.h"

namespace tessel {

uint32_t SVACDEC_GetCpuFeatures() { return CpuFeatures() & (kCpuMmx | kCpuSse | kCpuSse2); }

SvacKernelTable SvacKernelsFor(uint32_t cpu_features) {
  const bool sse2 = cpu_features & kCpuSse2;
  SvacKernelTable table;
  SvacInstallInterpolation(table, sse2);
  SvacInstallIntraPrediction(table, sse2);
  SvacInstallTransforms(table, sse2);
  SvacInstallEdgeFilters(table, sse2);
  return table;
}

const SvacKernelTable& SVACDEC_InitCpuKernels() {
  static const SvacKernelTable table = SvacKernelsFor(SVACDEC_GetCpuFeatures());
  return table;
}

}  // namespace tessel
