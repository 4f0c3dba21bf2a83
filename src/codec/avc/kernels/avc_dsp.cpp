#include "codec/avc/kernels/avc_dsp.h"

#include "codec/avc/kernels/avc_kernels.h"

namespace tessel {
namespace {

void InstallPortable(AvcKernels& kernels) {
  AvcInstallResidual(kernels.dsp);
  AvcInstallLumaMc(kernels.dsp);
  AvcInstallChromaMc(kernels.dsp);
  AvcInstallWeighting(kernels.dsp);
  AvcInstallBoundaryStrength(kernels.dsp);
  AvcInstallDeblocking(kernels.dsp);
  AvcInstallSplitChroma(kernels.dsp);
  AvcInstallBorders(kernels.pad);
  AVCDEC_InitIntraPred(kernels.intra);
}

// A line here is all that a new set needs to be chosen, tested and timed.
constexpr AvcKernelSet kSets[] = {
    {"portable", 0, InstallPortable},
};

}  // namespace

std::span<const AvcKernelSet> AvcKernelSets() { return kSets; }

const AvcKernels& AVCDEC_InitDsp() {
  static const AvcKernels kernels = [] {
    AvcKernels chosen{};
    for (const AvcKernelSet& set : kSets) {
      if (set.Usable()) set.install(chosen);
    }
    return chosen;
  }();
  return kernels;
}

}  // namespace tessel
