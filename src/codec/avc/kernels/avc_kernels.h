// The families of portable kernels; each fills its slots.
#pragma once

#include "codec/avc/kernels/avc_dsp.h"

namespace tessel {

void AvcInstallResidual(AvcDspTable& table);
void AvcInstallLumaMc(AvcDspTable& table);
void AvcInstallChromaMc(AvcDspTable& table);
void AvcInstallWeighting(AvcDspTable& table);
void AvcInstallBoundaryStrength(AvcDspTable& table);
void AvcInstallDeblocking(AvcDspTable& table);
void AvcInstallSplitChroma(AvcDspTable& table);
void AvcInstallBorders(AvcPadTable& table);
void AVCDEC_InitIntraPred(AvcIntraPredTable& table);

}  // namespace tessel
