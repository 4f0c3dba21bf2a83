// Turns a parsed macroblock into samples: prediction and residual (H.264 8.3, 8.5).
#pragma once

#include "codec/avc/core/avc_types.h"

namespace tessel {

void AVCDEC_ReconstructMb(AvcDecContext& c);

}  // namespace tessel
