#include "codec/avc/kernels/avc_dsp.h"

#include "codec/avc/kernels/avc_kernels.h"

namespace tessel {
namespace {

constexpr AvcKernelSet kSets[] = {
    {"portable", [] { return true; },
     [](AvcKernels& kernels) {
       AvcInstallResidual(kernels.dsp);
       AvcInstallLumaMc(kernels.dsp);
       AvcInstallChromaMc(kernels.dsp);
       AvcInstallWeighting(kernels.dsp);
       AvcInstallDeblocking(kernels.dsp);
       AvcInstallPlanes(kernels);
     }},
};

}  // namespace

std::span<const AvcKernelSet> AvcKernelSets() { return kSets; }

const AvcKernels& AvcGetKernels() {
  static const AvcKernels kernels = [] {
    AvcKernels k{};
    for (const AvcKernelSet& set : kSets) {
      if (set.usable()) set.install(k);
    }
    return k;
  }();
  return kernels;
}

}  // namespace tessel
