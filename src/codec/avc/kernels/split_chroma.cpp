// Pictures leave the decoder with a plane for each chroma component.
#include "codec/avc/kernels/avc_kernels.h"
#include "codec/common/paired_chroma.h"

namespace tessel {
namespace {

constexpr auto AvcSplitChromaPlanes_C = &lanes::SplitChromaPlanes;

}  // namespace

void AvcInstallSplitChroma(AvcDspTable& table) { table.AvcSplitChromaPlanes = AvcSplitChromaPlanes_C; }

}  // namespace tessel
