#include "codec/avc/cabac/avc_cabac_engine.h"

#include <algorithm>

namespace tessel {

void AVCDEC_InitCabacStates(AvcSliceType type, int slice_qp, int cabac_init_idc, AvcCabacState* states) {
  for (const auto& [m, n] : avc_cabac::kContextInit[type == kSliceI ? 0 : 1 + cabac_init_idc]) {
    const int pre_state = std::clamp(((m * slice_qp) >> 4) + n, 1, 126);
    *states++ = kAvcCabacStates[pre_state < 64 ? 2 * (63 - pre_state) : 2 * (pre_state - 64) + 1];
  }
}

}  // namespace tessel
