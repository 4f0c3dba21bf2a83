// The portable set of kernels: the same source code, compiled without SSE2 instructions.
#define TESSEL_GENERIC_LANES

#include "codec/svac/kernels/kernel_set.h"

namespace tessel {

SvacKernelTable SvacPortableKernels() { return KernelSet(); }

}  // namespace tessel
