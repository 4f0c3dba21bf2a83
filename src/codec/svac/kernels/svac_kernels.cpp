#include "codec/common/cpu_features.h"
#include "codec/svac/kernels/kernel_set.h"

namespace tessel {

uint32_t SVACDEC_GetCpuFeatures() { return CpuFeatures() & (kCpuMmx | kCpuSse | kCpuSse2); }

SvacKernelTable SvacKernelsFor(uint32_t cpu_features) {
  return cpu_features & kCpuSse2 ? KernelSet() : SvacPortableKernels();
}

const SvacKernelTable& SVACDEC_InitCpuKernels() {
  static const SvacKernelTable table = SvacKernelsFor(SVACDEC_GetCpuFeatures());
  return table;
}

}  // namespace tessel
