// The kernel sets. Each is one source, which chooses its lanes, includes the families and fills its slots.
#pragma once

#include <type_traits>

#include "codec/avc/kernels/avc_dsp.h"

namespace tessel {
namespace {

// Names a kernel and puts it into its slot: one line does both.
template <typename Function>
struct Kernel {
  Kernel(Function& slot, std::type_identity_t<Function> kernel) { slot = kernel; }
};

}  // namespace

void AvcInstallPortable(AvcKernels& kernels);
void AVCDEC_InitIntraPred(AvcIntraPredTable& table);  // a part of it

#ifdef __x86_64__
void AvcInstallMmx(AvcKernels& kernels);
void AvcInstallMmxExt(AvcKernels& kernels);
void AvcInstallSse2(AvcKernels& kernels);
void AvcInstallAvx2(AvcKernels& kernels);
#endif

}  // namespace tessel
