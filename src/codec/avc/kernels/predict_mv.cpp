#include <algorithm>

#include "codec/avc/kernels/avc_dsp.h"

namespace tessel {

AvcMv AvcPredictMv(const int8_t* ref_idx, const AvcMv* mv, uint32_t avail, int width) {
  const int at_c = avail & AVC_TOP_RIGHT ? width - 8 : -9;  // D stands in for a missing C
  const AvcMv a = mv[-1], b = mv[-8], c = mv[at_c];
  const bool match_a = ref_idx[-1] == ref_idx[0], match_b = ref_idx[-8] == ref_idx[0],
             match_c = ref_idx[at_c] == ref_idx[0];
  if (match_a + match_b + match_c == 1) return match_a ? a : match_b ? b : c;
  if (avail == AVC_LEFT && !match_a) return a;
  const auto median = [](int x, int y, int z) {
    return static_cast<int16_t>(std::max(std::min(x, y), std::min(std::max(x, y), z)));
  };
  return {median(a.x, b.x, c.x), median(a.y, b.y, c.y)};
}

}  // namespace tessel
