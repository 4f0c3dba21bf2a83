// The families of portable kernels; each fills its slots.
#pragma once

#include "codec/avc/kernels/avc_dsp.h"

namespace tessel {

void AvcInstallResidual(AvcDspTable& table);
void AvcInstallLumaMc(AvcDspTable& table);
void AvcInstallChromaMc(AvcDspTable& table);
void AvcInstallWeighting(AvcDspTable& table);
void AvcInstallDeblocking(AvcDspTable& table);
void AvcInstallPlanes(AvcKernels& kernels);

void AvcBoundaryStrength(const AvcDeblockInput& in, AvcMbBoundaryStrengths& strengths);

}  // namespace tessel
