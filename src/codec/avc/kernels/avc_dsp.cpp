#include "codec/avc/kernels/avc_dsp.h"

#include "codec/avc/kernels/sets/sets.h"

namespace tessel {
namespace {

// Every set in this list is used, tested and benchmarked if the processor supports it.
constexpr AvcKernelSet kSets[] = {
    {"portable", 0, AvcInstallPortable},
#ifdef __x86_64__
    {"MMX", kCpuMmx, AvcInstallMmx},     {"MMXEXT", kCpuSse, AvcInstallMmxExt},
    {"SSE2", kCpuSse2, AvcInstallSse2},  {"AVX2", kCpuAvx2, AvcInstallAvx2},
#endif
};

}  // namespace

std::span<const AvcKernelSet> AvcKernelSets() { return kSets; }

AvcKernels AvcKernelsUpTo(const AvcKernelSet& last) {
  AvcKernels kernels{};
  for (const AvcKernelSet& set : kSets) {
    if (set.Usable()) set.install(kernels);
    if (set.install == last.install) break;
  }
  return kernels;
}

const AvcKernels& AVCDEC_InitDsp() {
  static const AvcKernels kernels = AvcKernelsUpTo(AvcKernelSets().back());
  return kernels;
}

}  // namespace tessel
