// Finishes the macroblocks of a row after their reconstruction. They are deblocked, published to the threads that
// decode later pictures, and copied to the caller while they are still in the cache.
//
// Deblocking starts at the end of the row, or at the end of the slice if that comes first. Until then, the picture
// contains the unfiltered left neighbours that intra prediction needs, so only the last line of the row above has to be
// saved.
#pragma once

#include <algorithm>

#include "codec/avc/core/avc_types.h"

namespace tessel {

// Deblocks the macroblocks of the current row from column `first_x` up to, but not including, c.mb_x, unless deblocking
// is off. Before that, saves what later macroblocks and pictures need. Must be called when these macroblocks have been
// reconstructed.
void AVCDEC_FinishMbRun(AvcDecContext& c, int first_x);
// Must be called when the current row is complete and deblocked. Publishes the rows above it, which are now final.
void AVCDEC_ReportRowProgress(AvcDecContext& c);
// Must be called after the last slice of a frame or field. Publishes all rows, even missing ones, so that no thread
// waits for them.
void AVCDEC_FinishProgress(AvcDecContext& c);

// Prefetches this macroblock's share of what decoding the next rows will access: the picture itself, the first
// reference of each list, and the output. When many cameras are playing, no decoder's pictures stay in the cache.
[[gnu::always_inline]] inline void AvcPrefetchNextRows(const AvcDecContext& c) {
  // A cache line spans four macroblocks, and each of them takes a quarter of the lines.
  const int quarter = c.mb_x & 3, x = 16 * (c.mb_x - quarter);
  const ptrdiff_t step = c.row_step;
  const ptrdiff_t chroma = (8 * (c.mb_y + 1) + 2 * quarter) * step;
  AvcPrefetch4Rows(c.planes.luma + 2 * chroma + x, step);
  AvcPrefetch2Rows(c.planes.chroma + chroma + x, step);
  // References are prefetched one macroblock row further, for vectors that point down.
  for (int list = 0; list < c.slice.list_count; ++list) {
    const AvcPlanes& reference = c.slice.refs[list][0].planes;
    AvcPrefetch4Rows(reference.luma + 2 * chroma + 16 * step + x, step);
    AvcPrefetch2Rows(reference.chroma + chroma + 8 * step + x, step);
  }
  if (c.output.y == nullptr) return;
  constexpr ptrdiff_t kLine = 64;
  const ptrdiff_t output = kLine * std::max(c.next_mb - c.mb_width, 0);
  AvcPrefetch4Rows(c.output.y + 4 * output, kLine);
  __builtin_prefetch(c.output.cb + output);
  __builtin_prefetch(c.output.cr + output);
}

void AvcSleepForLine(AvcRefEntry& entry, int line);
// Waits until a luma line of a reference and all lines above it are final. `line` may also be in the borders.
inline void AVCDEC_AwaitRowProgress(AvcRefEntry& entry, int line) {
  if (line >= entry.final_lines) [[unlikely]] {
    AvcSleepForLine(entry, line);
  }
}

}  // namespace tessel
