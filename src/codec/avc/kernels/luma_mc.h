// The luma interpolation kernels, one for each size of partition.
#pragma once

#include "codec/avc/kernels/avc_dsp.h"
#include "codec/common/quarter_sample.h"

namespace tessel {
namespace {

using namespace lanes;

template <int W, int H, Store S>
void LumaMc(const uint8_t* src, uint8_t* dst, ptrdiff_t src_step, ptrdiff_t dst_step, AvcMv mv) {
  src += (mv.y >> 2) * src_step + (mv.x >> 2);
  quarter_sample::kPositions<W, S>[mv.y & 3][mv.x & 3](src, dst, src_step, dst_step, H);
}

}  // namespace
}  // namespace tessel
