// Inter prediction of the current macroblock (H.264 8.4.2). It may wait for rows of reference pictures that other
// threads decode.
#pragma once

#include "codec/avc/core/avc_motion.h"

namespace tessel {

void AVCDEC_PredictInter(AvcDecContext& c);

// Whether the current macroblock is skipped and identical to the first reference, like most of a fixed camera's
// picture. Such macroblocks are only counted in c.still_run, and later copied together.
inline bool AvcIsStill(const AvcDecContext& c) {
  return c.mb->mb_type == kMbSkip && c.slice.skip_is_copy && AvcMvWord(c.mb->edge.mv[0][0]) == 0;
}
void AvcCopyStillMbs(AvcDecContext& c);
// Copies the macroblocks counted in c.still_run from the first reference.
inline void AVCDEC_CopyStillRun(AvcDecContext& c) {
  if (c.still_run != 0) AvcCopyStillMbs(c);
}

}  // namespace tessel
