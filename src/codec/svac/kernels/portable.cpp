// The portable set: the same sources without the instructions of SSE2.
#define TESSEL_GENERIC_LANES

#include "codec/svac/kernels/kernel_set.h"

namespace tessel {

SvacKernelTable SvacPortableKernels() { return KernelSet(); }

}  // namespace tessel
